/*
 * Defines the panel's periodic work and puts it on the scheduler. PeriodicJobs builds the table
 * from small functions that return closures over long-lived parts of the panel, and asErrands
 * wraps those closures with checks made at each run. ScheduleJobs then adds the jobs that have a
 * schedule, directly or, if a setting governs one, through a task that follows the setting. What a
 * job must remember between runs lives behind a shared_ptr in its closure, because the jobs are
 * copied on their way. Many of them push their news to the open pages through the hub.
 */
#include "app/jobs.h"

#include <malloc.h>

#include "api/frame/hub.h"
#include "api/live_traffic.h"
#include "app/panel.h"
#include "base/logging/logger.h"
#include "base/threads/errand.h"
#include "core/watchdog.h"
#include "host/log_files.h"
#include "host/trouble_log.h"
#include "notify/telegram/reports/ended_clients.h"
#include "notify/telegram/reports/reports.h"
#include "store/clients/deletion.h"
#include "store/panel/lead.h"
#include "wiring/notify.h"

namespace app {
namespace {

using namespace std::chrono_literals;

constexpr auto lookAgain = 2s;  // whether a setting has changed, which another process may have done

// "" when the operator turned it off.
std::string releaseSchedule(const Environment& environment) {
  // Without a number it is 10, hence "@every 10m"; 0 gives "", which ScheduleJobs takes as no job
  // at all.
  const auto minutes = environment.FindNumber("TOLVI_MEMORY_RELEASE_INTERVAL", 0, 1'000'000).value_or(10);
  return minutes ? fmt::format("@every {}m", minutes) : "";
}

// Returns the setting's schedule, or the job's own if the setting can't be read or parsed, with a
// warning in either case. The job's own text comes from the table below and has to parse, as
// value() is called without a check.
std::shared_ptr<const Schedule> scheduleOf(const PeriodicJob& job, const Result<std::string>& setting) {
  if (!setting) logger::Warning("{}: failed to load runtime: {}", job.Name, setting.error().Text);
  else if (auto schedule = ParseSchedule(*setting)) return *schedule;
  else logger::Warning("{}: {}; using {}", job.Name, schedule.error().Text, job.Schedule);
  return ParseSchedule(job.Schedule).value();
}

// Keeps the job scheduled as its setting says.
void followSetting(const Context& context, const PeriodicJob& job, const store::Settings& settings,
                   Scheduler& scheduler) {
  while (!context.Ended()) {
    // This one reading both makes the schedule and is what later readings are compared with, so a
    // change in between isn't missed.
    const auto text = settings.GetString(KeyOf(job.Setting));
    const int id = scheduler.Add(scheduleOf(job, text), job.Name, job.Run);
    const auto hasChanged = [&] {
      const auto next = settings.GetString(KeyOf(job.Setting));
      // If the first reading failed, the first one that succeeds counts as a change and replaces
      // the fallback schedule.
      return next && (!text || *next != *text);  // a failed read tells nothing
    };
    while (context.Sleep(lookAgain) && !hasChanged()) continue;
    // Reached on a change and at the end alike, so the job doesn't stay scheduled twice or after
    // this task; a change leads to a new round with the new text.
    scheduler.Remove(id);
  }
}

Scheduler::Job coreTraffic(wiring::Wings& wings, api::Hub& hub) {
  return [&wings, &hub](const Context&) {
    if (const auto news = wings.Traffic.CoreTraffic.Run()) api::PushTraffic(wings, hub, *news);
  };
}

Scheduler::Job serverTraffic(changes::ServerTraffic& traffic, wiring::Storage& storage, api::Hub& hub) {
  return [&traffic, &storage, &hub](const Context&) {
    if (const auto news = traffic.Run()) api::PushServerTraffic(storage, hub, *news);
  };
}

Scheduler::Job nodeHeartbeat(wiring::Nodes& nodes, api::Hub& hub) {
  return [&nodes, &hub](const Context& context) {
    nodes.HeartbeatJob.Run(context);
    // The nodes are asked in any case, but the tree is loaded only if a page is there to receive
    // it.
    if (!hub.HasClients()) return;
    const auto tree = nodes.Tree.GetNodeTree();
    if (!tree) logger::Warning("node heartbeat: load nodes for broadcast failed: {}", tree.error().Text);
    else if (!tree->empty()) hub.Broadcast("nodes", ToJson(*tree));
  };
}

// Every five seconds are enough, unless this panel may lack what its nodes know.
Scheduler::Job nodeTraffic(wiring::Wings& wings, api::Hub& hub) {
  return [&wings, &hub, latest = std::make_shared<std::atomic<UnixMs>>(0)](const Context& context) {
    nodes::NodeTrafficSyncJob& job = wings.Nodes.TrafficSyncJob;
    const UnixMs now = SteadyClock();
    // The job comes every second. With a limit of 5000, a run after 4990 ms would be skipped and
    // the next come at about 5990; 4500 lets it pass. While reports are missing, each call goes
    // through.
    if (now - *latest < 4500 && job.HasReports()) return;  // the scheduler comes a little early or late
    *latest = now;
    if (const auto news = job.Run(context)) api::PushNodeTraffic(wings, hub, *news);
  };
}

Scheduler::Job outboundSubscriptions(outbounds::Subscriptions& subscriptions, api::Hub& hub) {
  return [&subscriptions, &hub](const Context& context) {
    const auto count = subscriptions.RefreshAllEnabled(context);
    if (logger::WarnIfFailed(count, "outbound subscription auto-update error")) return;
    if (*count == 0) return;
    logger::Info("Refreshed {} outbound subscription(s)", *count);
    hub.BroadcastInvalidate("outbounds");
  };
}

Scheduler::Job reapSyncOrphans(wiring::Storage& storage) {
  return [&storage](const Context&) {
    const auto count =
        store::ReapSyncOrphans(storage.Database, storage.Writer, storage.GetPresent().Earliest);
    if (!count) logger::Warning("reap sync orphans failed: {}", count.error().Text);
    else if (*count) logger::Info("reap sync orphans: removed {} client(s)", *count);
  };
}

// A new panel has no core yet.
Scheduler::Job watchCore(Panel& panel) {
  return [&panel, job = std::make_shared<core::CheckXrayRunningJob>(panel.Wings.Core.Xray)](const Context&) {
    if (panel.HasCore()) job->Run();
  };
}

Scheduler::Job payDebts(Panel& panel) {
  return [&panel, &xray = panel.Wings.Core.Xray](const Context&) {
    if (panel.HasCore() || xray.IsXrayRunning()) xray.PayDebts();
  };
}

// The first try is at once, and the longest pause between two is a minute, as the operator may just have
// mended the way.
Scheduler::Job missingGeofile(wiring::Wings& wings) {
  // The pauses are counted in runs of ten seconds each, so 6 make the minute.
  return [&wings, tries = std::make_shared<core::Backoff>(1, 6)](const Context& context) {
    const core::Health health = wings.Core.Xray.GetHealth();
    // A missing file can show in any of three places: the core's failure, what is held back, and
    // the reason for which an inbound was left out. They are searched as one text.
    std::string complaints = health.Failure + "\n" + health.HeldBack;
    for (const core::RefusedPart& inbound : health.LeftOut) complaints += "\n" + inbound.Reason;
    const std::string file = host::MissingGeofile(wings.Upkeep.InstalledCore.GeodataFolder, complaints);
    if (file.empty()) return tries->Reset();
    if (!tries->IsDue()) return;
    logger::Info("The core lacks {}, which is downloaded now", file);
    const auto fetched = wings.Upkeep.Geofiles.FetchMissing(context, file);
    // WarnIfFailed returns true on failure, so the pauses are reset only after a download; a
    // failed one leaves the backoff as it is.
    if (!logger::WarnIfFailed(fetched, "{} is not downloaded", file)) tries->Reset();
  };
}

Scheduler::Job namesThatLeadHere(wiring::Wings& wings) {
  return [&wings](const Context& context) {
    if (wings.Core.Hosts.Refresh(context))
      wings.Core.Xray.MayLack("what leads back to this server", core::Haste::AtOnce);
  };
}

// Lists of clients tell it, and are read again only if it has changed.
Scheduler::Job whatHinders(wiring::Wings& wings, api::Hub& hub) {
  return [&wings, &hub](const Context&) {
    // Taken before the condition, because || would skip it whenever Look returns true; the news
    // would then stay and cause a second reload in the next run.
    const bool hasRefusalNews = wings.Changes.Devices.TakeRefusalNews();
    if (wings.Host.Hindrances.Look() || hasRefusalNews) hub.BroadcastInvalidate("clients");
  };
}

// While the bot is off, nothing is missed.
Scheduler::Job telegramReport(Panel& panel, wiring::Notify& notify) {
  return [&panel, &notify](const Context&) {
    wiring::Storage& storage = panel.Wings.Storage;
    // A setting that can't be read counts as on, so that a brief database error doesn't discard
    // the notes. With the bot off, the notes begin anew at each run, and a later report doesn't
    // cover that time.
    if (!storage.Settings.Get<&AllSetting::TgBotEnable>().value_or(true))
      panel.TelegramMemory.Reports.Notes.Begin(storage.Now(), {});
    notify.Telegram.Run("Telegram notify", notify::telegram::SendScheduledReport);
  };
}

Scheduler::Job tellEndedClients(wiring::Storage& storage, wiring::Notify& notify) {
  const auto ended = std::make_shared<notify::telegram::EndedClients>();
  // The result is dropped on purpose: this first call, made while the table is built, sets the
  // point from which the job's own calls report.
  ended->News(storage.Database);  // the core's start charges those who have ended while the panel was down
  return [&storage, &notify, ended](const Context&) {
    const auto news = ended->News(storage.Database);
    if (news.empty()) return;
    notify.Telegram.Run("ended clients",
                        [news](const auto& tools) { notify::telegram::TellEnded(tools, tools.Life, news); });
  };
}

Scheduler::Job discordReport(wiring::Notify& notify) {
  return [&notify](const Context& context) { notify::SendScheduledReport(context, notify.DiscordSources); };
}

Scheduler::Job endDomainTrial(wiring::Wings& wings) {
  return [&wings](const Context&) {
    // End has three outcomes: an error is logged and the next run tries again, false changes
    // nothing, and true restarts the panel without delay, so that it comes up with the old domain.
    const auto isBack = wings.Control.DomainTrial.End();
    if (!isBack) logger::Warning("the panel's new domain is not taken back: {}", isBack.error().Text);
    else if (*isBack) wings.Host.PanelRestart.RestartPanel(0s);
  };
}

Scheduler::Job releaseMemory(wiring::Wings& wings) {
  return [&wings](const Context&) {
    // Idle connections are closed first, so that malloc_trim can hand the memory they free back to
    // the system in the same run.
    wings.Outside.Http.CloseIdle(60s);
    wings.Storage.Database.CloseIdle();
    malloc_trim(0);
  };
}

Scheduler::Job pushStatus(wiring::Wings& wings, api::Hub& hub) {
  return [&wings, &hub, log = std::make_shared<host::TroubleLog>()](const Context& context) {
    const host::Status status = wings.Host.Monitor.RefreshStatus();
    hub.Broadcast("status", ToJson(status));
    log->Note(status);
    wings.Host.Monitor.CoreMetrics.Sample(wings.Storage.Now(), context);  // last, as it may take 1.5 s
  };
}

// What has been started for a panel that leads, or has not, follows as soon as that changes. Bots also wait
// until the nodes have answered: after a move, the old server must not answer people beside the new one.
Scheduler::Job whoLeads(Panel& panel, wiring::Notify& notify) {
  struct Known {
    bool Leads;
    bool IsReady = false;
    bool HasAsked = false;  // the operator over bots and mails, which of two panels is to lead
  };
  // Leads is read while the table is built, but IsReady starts as false. So on a panel that leads
  // from the start, the run that first finds it ready sees a change and reloads the bots.
  const auto known = std::make_shared<Known>(store::Leads(panel.Wings.Storage.Database));
  return [&panel, &notify, known](const Context& context) {
    wiring::Wings& wings = panel.Wings;
    wings.Runtime.Leadership.Look();
    // No node is read until this panel leads, so what people have paid for may be missing for longer.
    if (wings.Runtime.Leadership.MayLeadSoon()) wings.Nodes.TrafficSyncJob.ExpectReports();
    // Trouble isn't asked for again once it has been published, so the operator gets one such
    // event for as long as these jobs live.
    const std::string contested = known->HasAsked ? "" : wings.Nodes.Copies.Trouble();
    if (!contested.empty()) panel.Publish({.Type = "panel.copy", .Source = contested});
    known->HasAsked |= !contested.empty();

    const Known before = *known;
    known->Leads = store::Leads(wings.Storage.Database);
    known->IsReady = wings.Runtime.Leadership.IsReady();
    // Tunnels depend on leading alone. If only IsReady goes from false to true, this part is
    // skipped and just the bots below are reloaded.
    if (known->Leads != before.Leads) {
      wings.Core.Xray.MayLack("tunnels that only a panel that leads has", core::Haste::AtOnce);
      wings.Servers.AmneziaWGSync.ApplyOutbounds(context);
    }
    if (known->Leads == before.Leads && known->IsReady == before.IsReady) return;
    notify.ReloadDiscord();
    notify.ReloadTelegram();
  };
}

std::vector<PeriodicJob> asErrands(wiring::Wings& wings, std::vector<PeriodicJob> jobs) {
  for (PeriodicJob& job : jobs) {
    // The original function is moved into the wrapper that takes its place; OnlyLeads is copied,
    // so the wrapper doesn't refer to the table.
    job.Run = [&wings, run = std::move(job.Run), onlyLeads = job.OnlyLeads](const Context& context) {
      const Errand errand(wings.Storage.Database.UntilReplaced());
      const runtime::Leadership& leadership = wings.Runtime.Leadership;
      // IsReady is asked at each run, so a job marked OnlyLeads begins and pauses with the lead
      // while it stays scheduled.
      if (!errand.IsVoid() && (!onlyLeads || leadership.IsReady())) run(context);
    };
  }
  return jobs;
}

}  // namespace

std::vector<PeriodicJob> PeriodicJobs(Panel& panel, api::Hub& hub, wiring::Notify& notify) {
  using Job = PeriodicJob;
  wiring::Wings& wings = panel.Wings;
  // In this table, Schedule is a mere fallback where Setting is given, and FirstRun adds a run to
  // the schedule or delays it. The names also label the tasks and warnings. The closures refer to
  // wings, panel, hub and notify, which must therefore outlive the scheduler and its tasks.
  std::vector<Job> jobs = {
      {.Name = "core watchdog", .Schedule = "@every 1s", .Run = watchCore(panel)},
      {.Name = "what the core is owed", .Schedule = "@every 1s", .Run = payDebts(panel)},
      {.Name = "answers of the core",
       .Schedule = "@every 5s",
       .Run = [&wings](const Context&) { wings.Core.Xray.CheckAnswer(); }},
      {.Name = "missing geofile", .Schedule = "@every 10s", .Run = missingGeofile(wings)},
      {.Name = "names that lead here", .Schedule = "@every 10s", .Run = namesThatLeadHere(wings)},
      {.Name = "core traffic",
       .Schedule = "@every 5s",
       .Run = coreTraffic(wings, hub),
       .FirstRun = Job::FiveSecondsLater},
      {.Name = "traffic figures for another server",
       .Schedule = "@every 5s",
       .Run = [&wings](const Context& context) { wings.Traffic.Report.Send(context); },
       .OnlyLeads = true},
      {.Name = "AmneziaWG outbounds",
       .Schedule = "@every 10s",
       .Run = [&wings](const Context& context) { wings.Servers.AmneziaWGSync.ApplyOutbounds(context); },
       .FirstRun = Job::AtOnceToo},
      {.Name = "what keeps clients from being served",
       .Schedule = "@every 5s",
       .Run = whatHinders(wings, hub)},
      {.Name = "certificates",
       .Schedule = "@every 10s",
       .Run =
           [&panel](const Context&) {
             panel.Wings.Changes.Inbounds.FollowCertificates();
             panel.LookAtCertificates();
           },
       .FirstRun = Job::AtOnceToo},
      {.Name = "client addresses",
       .Schedule = "@every 1s",
       .Run = [&wings](const Context&) { wings.Traffic.IpLimit.Run(); }},
      {.Name = "node heartbeat",
       .Schedule = "@every 5s",
       .Run = nodeHeartbeat(wings.Nodes, hub),
       .FirstRun = Job::AtOnceToo},
      {.Name = "node traffic", .Schedule = "@every 1s", .Run = nodeTraffic(wings, hub), .OnlyLeads = true},
      {.Name = "who leads the nodes", .Schedule = "@every 1s", .Run = whoLeads(panel, notify)},
      {.Name = "outbound subscriptions",
       .Schedule = "@every 5m",
       .Run = outboundSubscriptions(wings.Outbounds.Subscriptions, hub)},
      {.Name = "orphans of the node sync", .Schedule = "@every 5m", .Run = reapSyncOrphans(wings.Storage)},
      {.Name = "external subscriptions",
       .Schedule = "@every 10s",
       .Run = [&wings](const Context& context) { wings.Subscriptions.External.Refresh(context); },
       .FirstRun = Job::AtOnceToo},
      {.Name = "remote routing",
       .Schedule = "@every 5m",
       .Run =
           [&wings](const Context& context) {
             wings.Subscriptions.Routing.RefreshRemoteRoutingSources(context);
           },
       .FirstRun = Job::AtOnceToo},
      {.Name = "sites of REALITY inbounds",
       .Schedule = "@every 2m",
       .Run = [&wings](const Context& context) { wings.Outbounds.PosedSites.Ask(context); }},
      {.Name = "disk reserve",
       .Schedule = "@every 1m",
       .Run = [&wings](const Context&) { wings.Storage.Reserve.Restore(); }},
      {.Name = "clear logs",
       .Schedule = "@daily",
       .Run = [&wings](const Context&) { host::ClearLogs(wings.Storage.Environment); }},
      {.Name = "prune core logs",
       .Schedule = "@every 10m",
       .Run = [&wings](const Context&) { host::PruneXrayLogs(wings.Storage.Environment); }},
      {.Name = "WARP address",
       .Schedule = "@hourly",
       .Run = [&wings](const Context& context) { wings.Outbounds.WarpRotation.Run(context); },
       .OnlyLeads = true},
      {.Name = "LDAP sync",
       .Schedule = "@every 1m",
       .Setting = &AllSetting::LdapSyncCron,
       .Run = [&wings](const Context& context) { wings.Traffic.LdapSync.Run(context); },
       .OnlyLeads = true},
      {.Name = "Telegram notify",
       .Schedule = "@daily",
       .Setting = &AllSetting::TgRunTime,
       .Run = telegramReport(panel, notify)},
      {.Name = "ended clients",
       .Schedule = "@every 10s",
       .Run = tellEndedClients(wings.Storage, notify),
       .FirstRun = Job::AtOnceToo},
      {.Name = "Discord notify",
       .Schedule = "@daily",
       .Setting = &AllSetting::DiscordRunTime,
       .Run = discordReport(notify),
       .OnlyLeads = true},
      {.Name = "alerts that have not arrived",
       .Schedule = "@every 10s",
       .Run = [&panel](const Context&) { panel.KeepAlerts(); }},
      {.Name = "answers for repeated requests",
       .Schedule = "@every 1m",
       .Run = [&panel](const Context&) { panel.Repeats.Forget(); }},
      {.Name = "new domain", .Schedule = "@every 10m", .Run = endDomainTrial(wings)},
      {.Name = "load checks",
       .Schedule = "@every 1m",
       .Run = [&wings](const Context&) { wings.Host.LoadChecks.Run(); }},
      {.Name = "memory release",
       .Schedule = releaseSchedule(wings.Storage.Environment),
       .Run = releaseMemory(wings),
       .FirstRun = Job::AfterAMinuteToo},
      {.Name = "periodic traffic resets",
       .Schedule = "@every 10s",
       .Run = [&wings](const Context&) { wings.Traffic.PeriodicResets.Run(); }},
      {.Name = "status", .Schedule = "@every 2s", .Run = pushStatus(wings, hub)},
      {.Name = "history of the machine's figures",
       .Schedule = "@every 1m",
       .Run = [&wings](const Context&) { wings.Host.Monitor.PersistSystemMetrics(); }},
  };
  // Each job refers to its element of OwnServers, so that container must not move its elements
  // while jobs run. The jobs are added before asErrands, so they get the same checks as the
  // others.
  for (changes::ServerTraffic& servers : wings.Traffic.OwnServers)
    jobs.push_back({.Name = servers.Protocol() + " servers",
                    .Schedule = "@every 5s",
                    .Run = serverTraffic(servers, wings.Storage, hub),
                    .FirstRun = Job::AtOnceToo});
  return asErrands(wings, std::move(jobs));
}

void ScheduleJobs(const std::vector<PeriodicJob>& jobs, const store::Settings& settings, Scheduler& scheduler,
                  Tasks& tasks) {
  for (const PeriodicJob& job : jobs) {
    // An empty schedule turns a job off, its extra first run included.
    if (job.Schedule.empty()) continue;
    // These jobs get a long-lived task that adds and replaces the schedule. FirstRun isn't looked
    // at for them. The task owns a copy of the job, but refers to the settings and the scheduler,
    // which must outlive it.
    if (job.Setting) {
      tasks.Start(job.Name, [&settings, &scheduler, job](const Context& context) {
        followSetting(context, job, settings, scheduler);
      });
      continue;
    }
    const auto schedule = ParseSchedule(job.Schedule).value();
    const auto add = [&scheduler, schedule, job] { scheduler.Add(schedule, job.Name, job.Run); };
    // A job that starts five seconds later is added by its task below; adding it here too would
    // schedule it twice.
    if (job.FirstRun != PeriodicJob::FiveSecondsLater) add();
    switch (job.FirstRun) {
      case PeriodicJob::AsScheduled: break;
      case PeriodicJob::AtOnceToo: tasks.Start(job.Name, job.Run); break;
      case PeriodicJob::FiveSecondsLater:
        tasks.Start(job.Name, [add](const Context& context) {
          // Sleep returns false if the context ends meanwhile, and then the job isn't added at
          // all.
          if (context.Sleep(5s)) add();
        });
        break;
      case PeriodicJob::AfterAMinuteToo:
        // The job is already scheduled by now; with "@every 10m" this run is an extra one, a
        // minute after the start.
        tasks.Start(job.Name, [run = job.Run](const Context& context) {
          if (context.Sleep(60s)) run(context);
        });
        break;
    }
  }
}

}  // namespace app
