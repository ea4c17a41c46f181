PRAGMA foreign_keys=OFF;
BEGIN TRANSACTION;
CREATE TABLE api_tokens(id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL DEFAULT '', token TEXT NOT NULL DEFAULT '', enabled BOOLEAN NOT NULL DEFAULT '1', created_at BIGINT NOT NULL DEFAULT '0', scope TEXT NOT NULL DEFAULT '', expires_at BIGINT NOT NULL DEFAULT '0');
INSERT INTO "api_tokens" VALUES(1,'test','e4e2b825fc87d9c7bd09cf2ecbb247a4d2dbd47f09267a46a3ba599673345b96',1,1798604266307,'admin',0);
INSERT INTO "api_tokens" VALUES(2,'maker','f2dfe06e2a0e79b5a93e1a87e7c3e5ba234e49c370017700370feaabd9044aae',1,1798722344836,'admin',0);
CREATE TABLE client_external_links(id INTEGER PRIMARY KEY AUTOINCREMENT, client_id BIGINT NOT NULL DEFAULT '0', kind TEXT NOT NULL DEFAULT '', value TEXT NOT NULL DEFAULT '', remark TEXT NOT NULL DEFAULT '', enable BOOLEAN NOT NULL DEFAULT '1', expiry_time BIGINT NOT NULL DEFAULT '0', name_prefix TEXT NOT NULL DEFAULT '', last_fetch_at BIGINT NOT NULL DEFAULT '0', last_fetch_error TEXT NOT NULL DEFAULT '', sort_index BIGINT NOT NULL DEFAULT '0', created_at BIGINT NOT NULL DEFAULT '0');
INSERT INTO "client_external_links" VALUES(1,12,'link','vless://00000000-0000-4000-8000-00000000000a@other.example.net:443?type=tcp&security=none#other','Other',1,0,'',0,'',0,1798604305061);
INSERT INTO "client_external_links" VALUES(2,12,'subscription','http://127.0.0.1:8900/friends','',1,0,'F ',1798722346350,'',1,1798604305061);
CREATE TABLE client_global_traffics(id INTEGER PRIMARY KEY AUTOINCREMENT, master_guid TEXT NOT NULL DEFAULT '', email TEXT NOT NULL DEFAULT '', up BIGINT NOT NULL DEFAULT '0', down BIGINT NOT NULL DEFAULT '0', updated_at BIGINT NOT NULL DEFAULT '0');
CREATE TABLE client_groups(id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL DEFAULT '', reset_up BIGINT NOT NULL DEFAULT '0', reset_down BIGINT NOT NULL DEFAULT '0', created_at BIGINT NOT NULL DEFAULT '0', updated_at BIGINT NOT NULL DEFAULT '0');
CREATE TABLE client_hwids(id INTEGER PRIMARY KEY AUTOINCREMENT, sub_id TEXT NOT NULL DEFAULT '', hwid_hash TEXT NOT NULL DEFAULT '', first_seen BIGINT NOT NULL DEFAULT '0', last_seen BIGINT NOT NULL DEFAULT '0', user_agent TEXT NOT NULL DEFAULT '', device_os TEXT NOT NULL DEFAULT '', os_version TEXT NOT NULL DEFAULT '', device_model TEXT NOT NULL DEFAULT '');
INSERT INTO "client_hwids" VALUES(1,'sub-2','2c710b11d8e08f4d63152c725c7dbf4f641314c7e96bfc0e071f2e0d79fbae78',1798604364028,1798722466750,'v2rayNG/1.10.7','','','');
INSERT INTO "client_hwids" VALUES(2,'sub-ann','2c710b11d8e08f4d63152c725c7dbf4f641314c7e96bfc0e071f2e0d79fbae78',1798604364052,1798722466792,'ClashForAndroid','','','');
INSERT INTO "client_hwids" VALUES(3,'sub-ben','2c710b11d8e08f4d63152c725c7dbf4f641314c7e96bfc0e071f2e0d79fbae78',1798604364196,1798722466805,'v2rayNG/1.10.7','','','');
INSERT INTO "client_hwids" VALUES(4,'sub-carl','2c710b11d8e08f4d63152c725c7dbf4f641314c7e96bfc0e071f2e0d79fbae78',1798604364206,1798722466817,'v2rayNG/1.10.7','','','');
INSERT INTO "client_hwids" VALUES(5,'sub-dora','2c710b11d8e08f4d63152c725c7dbf4f641314c7e96bfc0e071f2e0d79fbae78',1798604364217,1798722466833,'v2rayNG/1.10.7','','','');
INSERT INTO "client_hwids" VALUES(6,'sub-eve','2c710b11d8e08f4d63152c725c7dbf4f641314c7e96bfc0e071f2e0d79fbae78',1798604364222,1798722466842,'v2rayNG/1.10.7','','','');
INSERT INTO "client_hwids" VALUES(7,'sub-fay','2c710b11d8e08f4d63152c725c7dbf4f641314c7e96bfc0e071f2e0d79fbae78',1798604364227,1798722466857,'v2rayNG/1.10.7','','','');
INSERT INTO "client_hwids" VALUES(8,'sub-gil','2c710b11d8e08f4d63152c725c7dbf4f641314c7e96bfc0e071f2e0d79fbae78',1798604364233,1798722466865,'v2rayNG/1.10.7','','','');
INSERT INTO "client_hwids" VALUES(9,'sub-hal','2c710b11d8e08f4d63152c725c7dbf4f641314c7e96bfc0e071f2e0d79fbae78',1798604364243,1798722466885,'ClashForAndroid','','','');
INSERT INTO "client_hwids" VALUES(10,'sub-ivy','2c710b11d8e08f4d63152c725c7dbf4f641314c7e96bfc0e071f2e0d79fbae78',1798604364267,1798722466909,'ClashForAndroid','','','');
INSERT INTO "client_hwids" VALUES(11,'sub-jon','2c710b11d8e08f4d63152c725c7dbf4f641314c7e96bfc0e071f2e0d79fbae78',1798604364290,1798722466921,'v2rayNG/1.10.7','','','');
INSERT INTO "client_hwids" VALUES(12,'sub-kim','2c710b11d8e08f4d63152c725c7dbf4f641314c7e96bfc0e071f2e0d79fbae78',1798604364298,1798722466929,'v2rayNG/1.10.7','','','');
INSERT INTO "client_hwids" VALUES(13,'sub-lea','2c710b11d8e08f4d63152c725c7dbf4f641314c7e96bfc0e071f2e0d79fbae78',1798722466937,1798722466937,'v2rayNG/1.10.7','','','');
INSERT INTO "client_hwids" VALUES(14,'sub-max','2c710b11d8e08f4d63152c725c7dbf4f641314c7e96bfc0e071f2e0d79fbae78',1798722466945,1798722466945,'v2rayNG/1.10.7','','','');
INSERT INTO "client_hwids" VALUES(15,'sub-nia','2c710b11d8e08f4d63152c725c7dbf4f641314c7e96bfc0e071f2e0d79fbae78',1798722466953,1798722466953,'v2rayNG/1.10.7','','','');
INSERT INTO "client_hwids" VALUES(16,'sub-ole','2c710b11d8e08f4d63152c725c7dbf4f641314c7e96bfc0e071f2e0d79fbae78',1798722466961,1798722466961,'v2rayNG/1.10.7','','','');
CREATE TABLE client_inbounds(client_id BIGINT NOT NULL DEFAULT '0', inbound_id BIGINT NOT NULL DEFAULT '0', flow_override TEXT NOT NULL DEFAULT '', password_override TEXT NOT NULL DEFAULT '', created_at BIGINT NOT NULL DEFAULT '0', PRIMARY KEY(client_id, inbound_id));
INSERT INTO "client_inbounds" VALUES(1,1,'xtls-rprx-vision','',1798604303466);
INSERT INTO "client_inbounds" VALUES(1,2,'','',1798604303479);
INSERT INTO "client_inbounds" VALUES(1,3,'','',1798604303483);
INSERT INTO "client_inbounds" VALUES(1,4,'','',1798604303488);
INSERT INTO "client_inbounds" VALUES(1,5,'','',1798604303490);
INSERT INTO "client_inbounds" VALUES(1,6,'','',1798604303493);
INSERT INTO "client_inbounds" VALUES(1,7,'','',1798604303495);
INSERT INTO "client_inbounds" VALUES(1,8,'','',1798604303497);
INSERT INTO "client_inbounds" VALUES(1,9,'','2UfN/9xM5Sl+y9SWC3r1Yi/pdxMbQmIHdCA0lo7rOxo=',1798604303501);
INSERT INTO "client_inbounds" VALUES(1,10,'','',1798604303503);
INSERT INTO "client_inbounds" VALUES(1,11,'','',1798604303507);
INSERT INTO "client_inbounds" VALUES(1,12,'','',1798604303514);
INSERT INTO "client_inbounds" VALUES(1,13,'','',1798604303518);
INSERT INTO "client_inbounds" VALUES(1,14,'','',1798604303537);
INSERT INTO "client_inbounds" VALUES(1,15,'','',1798604303547);
INSERT INTO "client_inbounds" VALUES(1,19,'','',1798604304129);
INSERT INTO "client_inbounds" VALUES(4,2,'','',1798604304181);
INSERT INTO "client_inbounds" VALUES(4,11,'','',1798604304188);
INSERT INTO "client_inbounds" VALUES(4,1,'','',1798604304196);
INSERT INTO "client_inbounds" VALUES(4,9,'','4Jvo7ExXMzgGqGc6SzaeoG2tU9kNpyKV+6nQ61HenNw=',1798604304208);
INSERT INTO "client_inbounds" VALUES(5,1,'','',1798604304278);
INSERT INTO "client_inbounds" VALUES(5,2,'','',1798604304335);
INSERT INTO "client_inbounds" VALUES(5,9,'','tuHaraMFAwa5ge9Zd3F8l89nPwYMxY11synnGqo4JVg=',1798604304341);
INSERT INTO "client_inbounds" VALUES(5,11,'','',1798604304343);
INSERT INTO "client_inbounds" VALUES(6,1,'','',1798604304433);
INSERT INTO "client_inbounds" VALUES(6,2,'','',1798604304436);
INSERT INTO "client_inbounds" VALUES(6,9,'','JJU8UOWtuR7xcZNaQ0SnKeMFXWps9iXx4tKP7LwgIxs=',1798604304439);
INSERT INTO "client_inbounds" VALUES(6,11,'','',1798604304445);
INSERT INTO "client_inbounds" VALUES(7,1,'','',1798604304462);
INSERT INTO "client_inbounds" VALUES(7,9,'','pXwe9IZtqVD7lDzzf97FiXydfbl2CcSmp2LvclJFd3c=',1798604304464);
INSERT INTO "client_inbounds" VALUES(7,11,'','',1798604304469);
INSERT INTO "client_inbounds" VALUES(7,2,'','',1798604304478);
INSERT INTO "client_inbounds" VALUES(8,1,'','',1798604304499);
INSERT INTO "client_inbounds" VALUES(8,2,'','',1798604304507);
INSERT INTO "client_inbounds" VALUES(8,9,'','xTWTkguR7RkZIqR859dPk7aA3TFS5YikL+YJOhzr7uE=',1798604304509);
INSERT INTO "client_inbounds" VALUES(8,11,'','',1798604304517);
INSERT INTO "client_inbounds" VALUES(9,1,'','',1798604304593);
INSERT INTO "client_inbounds" VALUES(9,2,'','',1798604304597);
INSERT INTO "client_inbounds" VALUES(9,9,'','GSkFqfesoCM0Q23QJVDttIugCkqgxkHxD1RjiDYX1F8=',1798604304608);
INSERT INTO "client_inbounds" VALUES(9,11,'','',1798604304623);
INSERT INTO "client_inbounds" VALUES(10,1,'','',1798604304675);
INSERT INTO "client_inbounds" VALUES(10,2,'','',1798604304693);
INSERT INTO "client_inbounds" VALUES(10,9,'','ACfiZdxvVvyF/YV42lLq20mAuy+USxIromptSep7G/Q=',1798604304697);
INSERT INTO "client_inbounds" VALUES(10,11,'','',1798604304704);
INSERT INTO "client_inbounds" VALUES(11,1,'','',1798604304730);
INSERT INTO "client_inbounds" VALUES(11,2,'','',1798604304734);
INSERT INTO "client_inbounds" VALUES(11,9,'','qR40TNxZ/1cyRhG7PrZB9CPAjUYkPIO5iL1uTF7MhxU=',1798604304737);
INSERT INTO "client_inbounds" VALUES(11,11,'','',1798604304740);
INSERT INTO "client_inbounds" VALUES(12,1,'','',1798604304838);
INSERT INTO "client_inbounds" VALUES(13,1,'','',1798604304862);
INSERT INTO "client_inbounds" VALUES(13,2,'','',1798604304872);
INSERT INTO "client_inbounds" VALUES(13,11,'','',1798604304888);
INSERT INTO "client_inbounds" VALUES(13,9,'','0hzb29j8u4pY0bbazfFG9eUtm+2VtuFXIwA58CVmQhQ=',1798604304889);
INSERT INTO "client_inbounds" VALUES(14,1,'','',1798604304909);
INSERT INTO "client_inbounds" VALUES(14,2,'','',1798604304913);
INSERT INTO "client_inbounds" VALUES(14,9,'','D3bp9mChx1Zbj1AUnVCVJ/ZVZc3caocxkMFMZZas4bQ=',1798604304915);
INSERT INTO "client_inbounds" VALUES(14,11,'','',1798604304924);
INSERT INTO "client_inbounds" VALUES(1,23,'','',1798722346657);
INSERT INTO "client_inbounds" VALUES(5,23,'','',1798722346666);
INSERT INTO "client_inbounds" VALUES(11,23,'','',1798722346676);
INSERT INTO "client_inbounds" VALUES(12,23,'','',1798722346685);
INSERT INTO "client_inbounds" VALUES(1,24,'','',1798722346693);
INSERT INTO "client_inbounds" VALUES(24,2,'','',1798722346773);
INSERT INTO "client_inbounds" VALUES(24,4,'','',1798722346773);
INSERT INTO "client_inbounds" VALUES(25,2,'','',1798722346805);
INSERT INTO "client_inbounds" VALUES(25,4,'','',1798722346805);
INSERT INTO "client_inbounds" VALUES(26,2,'','',1798722346822);
INSERT INTO "client_inbounds" VALUES(26,4,'','',1798722346822);
INSERT INTO "client_inbounds" VALUES(27,2,'','',1798722346838);
INSERT INTO "client_inbounds" VALUES(27,4,'','',1798722346838);
CREATE TABLE client_traffics(id INTEGER PRIMARY KEY AUTOINCREMENT, inbound_id BIGINT NOT NULL DEFAULT '0', enable BOOLEAN NOT NULL DEFAULT '0', email TEXT NOT NULL DEFAULT '', up BIGINT NOT NULL DEFAULT '0', down BIGINT NOT NULL DEFAULT '0', expiry_time BIGINT NOT NULL DEFAULT '0', total BIGINT NOT NULL DEFAULT '0', reset BIGINT NOT NULL DEFAULT '0', reset_day BIGINT NOT NULL DEFAULT '0', reset_weekday BIGINT NOT NULL DEFAULT '0', reset_max BIGINT NOT NULL DEFAULT '0', reset_count BIGINT NOT NULL DEFAULT '0', last_online BIGINT NOT NULL DEFAULT '0', last_sub_fetch BIGINT NOT NULL DEFAULT '0', ended_by TEXT NOT NULL DEFAULT '');
INSERT INTO "client_traffics" VALUES(1,24,1,'ann',268435456,3221225472,1824524303459,53687091200,0,0,0,0,0,0,1798722466792,'');
INSERT INTO "client_traffics" VALUES(19,9,0,'ben',0,0,1796012303459,0,0,0,0,0,0,0,1798722466805,'expiry');
INSERT INTO "client_traffics" VALUES(23,23,0,'carl',1073741824,10737418240,0,10737418240,0,0,0,0,0,0,1798722466817,'quota');
INSERT INTO "client_traffics" VALUES(28,11,0,'dora',12345,67890,1801196303459,10737418240,0,0,0,0,0,0,1798722466833,'');
INSERT INTO "client_traffics" VALUES(32,2,1,'eve',0,0,1806380303459,0,0,0,0,0,0,0,1798722466842,'');
INSERT INTO "client_traffics" VALUES(36,11,1,'2',222,333,1803788303459,5368709120,0,0,0,0,0,0,1798722466755,'');
INSERT INTO "client_traffics" VALUES(40,11,1,'fay',0,0,-2592000000,0,0,0,0,0,0,0,1798722466857,'');
INSERT INTO "client_traffics" VALUES(44,11,1,'gil',1073741824,1073741824,1799468303459,21474836480,30,0,0,0,0,0,1798722466865,'');
INSERT INTO "client_traffics" VALUES(48,23,1,'hal',0,0,0,21474836480,0,0,0,0,0,0,1798722466881,'');
INSERT INTO "client_traffics" VALUES(53,23,1,'ivy',0,0,0,0,0,0,0,0,0,0,1798722466909,'');
INSERT INTO "client_traffics" VALUES(55,9,0,'jon',0,0,1798604323459,0,0,0,0,0,0,0,1798722466921,'expiry');
INSERT INTO "client_traffics" VALUES(59,11,1,'kim',5368709120,6442450944,0,42949672960,0,0,0,0,0,0,1798722466929,'');
INSERT INTO "client_traffics" VALUES(68,2,0,'lea',1073741824,5368709120,0,5368709120,0,0,0,0,0,0,1798722466937,'');
INSERT INTO "client_traffics" VALUES(69,2,0,'max',0,0,1798722386714,5368709120,0,0,0,0,0,0,1798722466945,'');
INSERT INTO "client_traffics" VALUES(70,2,0,'nia',1073741824,5368709120,0,5368709120,0,0,0,0,0,0,1798722466953,'quota');
INSERT INTO "client_traffics" VALUES(71,2,0,'ole',1073741824,5368709120,0,5368709120,0,0,0,0,0,0,1798722466961,'');
CREATE TABLE clients(id INTEGER PRIMARY KEY AUTOINCREMENT, email TEXT NOT NULL DEFAULT '', sub_id TEXT NOT NULL DEFAULT '', uuid TEXT NOT NULL DEFAULT '', password TEXT NOT NULL DEFAULT '', auth TEXT NOT NULL DEFAULT '', flow TEXT NOT NULL DEFAULT '', security TEXT NOT NULL DEFAULT '', reverse TEXT NOT NULL DEFAULT '', client_host_rule_ids TEXT NOT NULL DEFAULT 'null', wg_private_key TEXT NOT NULL DEFAULT '', wg_public_key TEXT NOT NULL DEFAULT '', wg_allowed_ips TEXT NOT NULL DEFAULT '', wg_pre_shared_key TEXT NOT NULL DEFAULT '', wg_keep_alive BIGINT NOT NULL DEFAULT '0', wg_keep_alive_range TEXT NOT NULL DEFAULT '', forwarded_ports TEXT NOT NULL DEFAULT '', secret TEXT NOT NULL DEFAULT '', ad_tag TEXT NOT NULL DEFAULT '', limit_ip BIGINT NOT NULL DEFAULT '0', limit_hwid BIGINT NOT NULL DEFAULT '0', total_gb BIGINT NOT NULL DEFAULT '0', expiry_time BIGINT NOT NULL DEFAULT '0', enable BOOLEAN NOT NULL DEFAULT '1', tg_id BIGINT NOT NULL DEFAULT '0', group_name TEXT NOT NULL DEFAULT '', comment TEXT NOT NULL DEFAULT '', reset BIGINT NOT NULL DEFAULT '0', reset_day BIGINT NOT NULL DEFAULT '0', reset_weekday BIGINT NOT NULL DEFAULT '0', reset_max BIGINT NOT NULL DEFAULT '0', traffic_reset TEXT NOT NULL DEFAULT '', traffic_reset_day BIGINT NOT NULL DEFAULT '0', sync_orphaned_at BIGINT NOT NULL DEFAULT '0', created_at BIGINT NOT NULL DEFAULT '0', updated_at BIGINT NOT NULL DEFAULT '0');
INSERT INTO "clients" VALUES(1,'ann','sub-ann','0f769ded-7594-4836-a4f4-c596fb41fbb4','f871ee47e2cf4f68aef7126f98020d5c','31be9b14f8504aeebf73a7b9fc95cafb','xtls-rprx-vision','','','null','uEbrxlRMX/xcMbeD7lVzT4YfOnxRe4QiaBj3R/cXF3U=','QrW8mesjP10fVSF9XC2bIbQLp/P35ZPc0j++26s4cWE=','10.0.0.2/32','',0,'','','ee9663623f72a2574d4626500d092faadb7777772e6578616d706c652e636f6d','',0,0,53687091200,1824524303459,1,1001,'friends','pays yearly',0,0,0,0,'never',1,0,1798604303462,1798604308729);
INSERT INTO "clients" VALUES(4,'ben','sub-ben','85ce6c50-dcdb-4c1b-b199-460f8d82614b','be6119cf946e4c70b0113944d7b3ecaf','8f053309c9d24926bb7c78fbab6b3281','','','','null','','','','',0,'','','','',0,0,0,1796012303459,0,0,'friends','',0,0,0,0,'never',1,0,1798604304177,1798604305763);
INSERT INTO "clients" VALUES(5,'carl','sub-carl','05fd6552-b2e8-4fbb-b854-49a0e0849a21','3b9d6db92ec64813bb07a8ccc2b5d05b','78b7cdece75d445797a2a6fafceab6f8','','','','null','','','','',0,'','','','',0,0,10737418240,0,0,0,'','',0,0,0,0,'never',1,0,1798604304271,1798604306162);
INSERT INTO "clients" VALUES(6,'dora','sub-dora','63a47797-e202-43e0-9502-402414942188','0c8b1f17d8dd4e02b9f8596027c43d6d','5cdf867b5ab341dc872da4248cf8d69f','','','','null','','','','',0,'','','','',0,0,10737418240,1801196303459,0,0,'','',0,0,0,0,'never',1,0,1798604304432,1798604305018);
INSERT INTO "clients" VALUES(7,'eve','sub-eve','a627b1f8-6ce4-4782-99e5-a3f2bdc912f3','2354512e010b492591d24d67aa935f36','a60f39f2e8b045e4b328839fd0531ac0','','','','null','','','','',0,'','','','',0,0,0,1806380303459,1,0,'','',0,0,0,0,'never',1,0,1798604304461,1798604306419);
INSERT INTO "clients" VALUES(8,'2','sub-2','79e6c8f1-a796-4428-9abd-498edcb475ea','27f99d98c51d4cd9b25f7cb866b21bee','c8b1f4f2983f440c8c0a95b00c866677','','','','null','','','','',0,'','','','',0,0,5368709120,1803788303459,1,0,'','',0,0,0,0,'never',1,0,1798604304498,1798604304000);
INSERT INTO "clients" VALUES(9,'fay','sub-fay','732f08ca-138b-4db9-be71-09260a300592','629cfa6fa8d34019baef631d3d4febba','48a0f0aa406645e49ddb264a3366d831','','','','null','','','','',0,'','','','',0,0,0,-2592000000,1,0,'','',0,0,0,0,'never',1,0,1798604304590,1798604304000);
INSERT INTO "clients" VALUES(10,'gil','sub-gil','dea5166b-7142-400a-9f56-54e301e7f9b9','bf82e3a042604a6db17d804d3e876b3b','579739fa71314180a5c56b15100ffe63','','','','null','','','','',0,'','','','',2,0,21474836480,1799468303459,1,0,'','',30,0,0,0,'never',1,0,1798604304673,1798604304000);
INSERT INTO "clients" VALUES(11,'hal','sub-hal','e8179909-acab-4d48-b3aa-fdb954840696','780f6ebd1cfb47dbb41906c52b5762a3','6ff4792b4caa417c9426558589b417e5','','','','null','','','','',0,'','','','',0,2,21474836480,0,1,0,'','',0,0,0,0,'never',1,0,1798604304722,1798604306162);
INSERT INTO "clients" VALUES(12,'ivy','sub-ivy','e05af0c2-dd64-45f1-98e5-54848ab718dc','','','','','','null','','','','',0,'','','','',0,0,0,0,1,0,'','',0,0,0,0,'never',1,0,1798604304836,1798604306162);
INSERT INTO "clients" VALUES(13,'jon','sub-jon','f63e3981-d9b2-443f-b48d-a3587469aff5','b1261d70de2f43de9c5bc378ca2fc770','ef8c56e5ac084a8c8c28c704d9f49243','','','','null','','','','',0,'','','','',0,0,0,1798604323459,0,0,'','',0,0,0,0,'never',1,0,1798604304861,1798604305018);
INSERT INTO "clients" VALUES(14,'kim','sub-kim','0cf699e5-8042-4d97-b885-ff7d4411bf2f','e5d20b1cb0a24ed2bacce441a76827dd','dd653d8f2fa04afc92f2cfbb64bcedd1','','','','null','','','','',0,'','','','',0,0,42949672960,0,1,0,'','',0,0,0,0,'never',1,0,1798604304906,1798604306511);
INSERT INTO "clients" VALUES(24,'lea','sub-lea','e77204f6-1df5-49c9-b324-19b3a5209d73','10e4674a540c4b50943e2842eec25966','','','','','null','','','','',0,'','','','',0,0,5368709120,0,0,0,'','',0,0,0,0,'monthly',1,0,1798722346717,1798722346857);
INSERT INTO "clients" VALUES(25,'max','sub-max','9a11dd9c-40de-4b8d-82e5-07c5fe2ec30e','85b0094dde9d49eea0dff5576499a4fe','','','','','null','','','','',0,'','','','',0,0,5368709120,1798722386714,0,0,'','',0,0,0,0,'monthly',1,0,1798722346801,1798722346857);
INSERT INTO "clients" VALUES(26,'nia','sub-nia','3635d6d0-278f-4fc6-b360-846c3cacd0cb','fa948c8595fe4f12a63025c113980eda','','','','','null','','','','',0,'','','','',0,0,5368709120,0,0,0,'','',0,0,0,0,'monthly',1,0,1798722346817,1798722352918);
INSERT INTO "clients" VALUES(27,'ole','sub-ole','fc2c9b34-e746-44d6-a18d-8e5c6533d610','fc0358abc0004414a91fd47b04d139e5','','','','','null','','','','',0,'','','','',0,0,5368709120,0,0,0,'','',0,0,0,0,'monthly',1,0,1798722346833,1798722352942);
CREATE TABLE history_of_seeders(id INTEGER PRIMARY KEY AUTOINCREMENT, seeder_name TEXT NOT NULL DEFAULT '');
INSERT INTO "history_of_seeders" VALUES(1,'Shadowsocks2022ServerKeys');
INSERT INTO "history_of_seeders" VALUES(2,'UsualStreamNames');
INSERT INTO "history_of_seeders" VALUES(3,'TrimmedGroupNames');
INSERT INTO "history_of_seeders" VALUES(4,'ReasonsOfEnds');
INSERT INTO "history_of_seeders" VALUES(5,'NoLoginKey');
CREATE TABLE host_tombstones(host_id BIGINT NOT NULL DEFAULT '0', inbound_id BIGINT NOT NULL DEFAULT '0', PRIMARY KEY(host_id));
CREATE TABLE hosts(id INTEGER PRIMARY KEY AUTOINCREMENT, group_id TEXT NOT NULL DEFAULT '', inbound_id BIGINT NOT NULL DEFAULT '0', sort_order BIGINT NOT NULL DEFAULT '0', remark TEXT NOT NULL DEFAULT '', server_description TEXT NOT NULL DEFAULT '', is_disabled BOOLEAN NOT NULL DEFAULT '0', is_hidden BOOLEAN NOT NULL DEFAULT '0', tags TEXT NOT NULL DEFAULT 'null', address TEXT NOT NULL DEFAULT '', port BIGINT NOT NULL DEFAULT '0', security TEXT NOT NULL DEFAULT 'same', sni TEXT NOT NULL DEFAULT '', snis TEXT NOT NULL DEFAULT 'null', sni_shared_random BOOLEAN NOT NULL DEFAULT '0', host_header TEXT NOT NULL DEFAULT '', path TEXT NOT NULL DEFAULT '', alpn TEXT NOT NULL DEFAULT 'null', fingerprint TEXT NOT NULL DEFAULT '', cipher_suites TEXT NOT NULL DEFAULT '', override_sni_from_address BOOLEAN NOT NULL DEFAULT '0', keep_sni_blank BOOLEAN NOT NULL DEFAULT '0', pinned_peer_cert_sha256 TEXT NOT NULL DEFAULT 'null', verify_peer_cert_by_name TEXT NOT NULL DEFAULT '', allow_insecure BOOLEAN NOT NULL DEFAULT '0', ech_config_list TEXT NOT NULL DEFAULT '', mux_params TEXT NOT NULL DEFAULT '', sockopt_params TEXT NOT NULL DEFAULT '', final_mask TEXT NOT NULL DEFAULT '', vless_route TEXT NOT NULL DEFAULT '', exclude_from_sub_types TEXT NOT NULL DEFAULT 'null', mihomo_ip_version TEXT NOT NULL DEFAULT '', mihomo_x25519 BOOLEAN NOT NULL DEFAULT '0', shuffle_host BOOLEAN NOT NULL DEFAULT '0', random_count BIGINT NOT NULL DEFAULT '1', node_guids TEXT NOT NULL DEFAULT 'null', created_at BIGINT NOT NULL DEFAULT '0', updated_at BIGINT NOT NULL DEFAULT '0');
INSERT INTO "hosts" VALUES(1,'rwvi8zvmt3vtoizy',2,0,'second','',0,0,'null','',0,'same','','null',0,'','','null','','',0,0,'null','',0,'','','','','','null','',0,0,1,'null',1798604306162,1798604306162);
INSERT INTO "hosts" VALUES(2,'rwvi8zvmt3vtoizy',2,0,'second','',0,0,'null','second.example.org',0,'same','','null',0,'','','null','','',0,0,'null','',0,'','','','','','null','',0,0,1,'null',1798604306162,1798604306162);
INSERT INTO "hosts" VALUES(3,'05902bipzbm0dvc4',19,0,'behind','',0,0,'null','second.example.org',0,'same','','null',0,'','','null','','',0,0,'null','',0,'','','','','','null','',0,0,1,'null',1798604306228,1798604306228);
INSERT INTO "hosts" VALUES(4,'ymb9rac4szoczmat',6,0,'CDN','',0,0,'null','cdn.example.net',443,'tls','cdn.example.net','["cdn.example.net"]',0,'','','null','','',0,0,'null','',0,'','','','','','null','',0,0,1,'null',1798604306269,1798604306269);
INSERT INTO "hosts" VALUES(5,'ymb9rac4szoczmat',5,0,'CDN','',0,0,'null','cdn.example.net',443,'tls','cdn.example.net','["cdn.example.net"]',0,'','','null','','',0,0,'null','',0,'','','','','','null','',0,0,1,'null',1798604306269,1798604306269);
INSERT INTO "hosts" VALUES(6,'0imrjwixnw0ru4f4',3,0,'2nd','',0,0,'null','second.example.org',0,'same','','null',0,'','','null','','',0,0,'null','',0,'','','','','','null','',0,0,1,'null',1798604306292,1798604306292);
INSERT INTO "hosts" VALUES(7,'0imrjwixnw0ru4f4',4,0,'2nd','',0,0,'null','second.example.org',0,'same','','null',0,'','','null','','',0,0,'null','',0,'','','','','','null','',0,0,1,'null',1798604306292,1798604306292);
INSERT INTO "hosts" VALUES(8,'0imrjwixnw0ru4f4',8,0,'2nd','',0,0,'null','second.example.org',0,'same','','null',0,'','','null','','',0,0,'null','',0,'','','','','','null','',0,0,1,'null',1798604306292,1798604306292);
INSERT INTO "hosts" VALUES(9,'0imrjwixnw0ru4f4',3,0,'2nd','',0,0,'null','198.51.100.7',0,'same','','null',0,'','','null','','',0,0,'null','',0,'','','','','','null','',0,0,1,'null',1798604306292,1798604306292);
INSERT INTO "hosts" VALUES(10,'0imrjwixnw0ru4f4',4,0,'2nd','',0,0,'null','198.51.100.7',0,'same','','null',0,'','','null','','',0,0,'null','',0,'','','','','','null','',0,0,1,'null',1798604306292,1798604306292);
INSERT INTO "hosts" VALUES(11,'0imrjwixnw0ru4f4',8,0,'2nd','',0,0,'null','198.51.100.7',0,'same','','null',0,'','','null','','',0,0,'null','',0,'','','','','','null','',0,0,1,'null',1798604306292,1798604306292);
INSERT INTO "hosts" VALUES(12,'o9senm4kxwi20v69',2,0,'CDN','',0,0,'null','cdn.example.net',443,'same','cdn.example.net','["cdn.example.net"]',0,'','','null','','',0,0,'null','',0,'','','','','','null','',0,0,1,'null',1798722346706,1798722346706);
INSERT INTO "hosts" VALUES(13,'o9senm4kxwi20v69',3,0,'CDN','',0,0,'null','cdn.example.net',443,'same','cdn.example.net','["cdn.example.net"]',0,'','','null','','',0,0,'null','',0,'','','','','','null','',0,0,1,'null',1798722346706,1798722346706);
INSERT INTO "hosts" VALUES(14,'o9senm4kxwi20v69',4,0,'CDN','',0,0,'null','cdn.example.net',443,'same','cdn.example.net','["cdn.example.net"]',0,'','','null','','',0,0,'null','',0,'','','','','','null','',0,0,1,'null',1798722346706,1798722346706);
INSERT INTO "hosts" VALUES(15,'o9senm4kxwi20v69',5,0,'CDN','',0,0,'null','cdn.example.net',443,'same','cdn.example.net','["cdn.example.net"]',0,'','','null','','',0,0,'null','',0,'','','','','','null','',0,0,1,'null',1798722346706,1798722346706);
CREATE TABLE inbound_client_ips(id INTEGER PRIMARY KEY AUTOINCREMENT, client_email TEXT NOT NULL DEFAULT '', ips TEXT NOT NULL DEFAULT '');
CREATE TABLE inbound_fallbacks(id INTEGER PRIMARY KEY AUTOINCREMENT, master_id BIGINT NOT NULL DEFAULT '0', child_id BIGINT NOT NULL DEFAULT '0', name TEXT NOT NULL DEFAULT '', alpn TEXT NOT NULL DEFAULT '', path TEXT NOT NULL DEFAULT '', dest TEXT NOT NULL DEFAULT '', xver BIGINT NOT NULL DEFAULT '0', sort_order BIGINT NOT NULL DEFAULT '0');
INSERT INTO "inbound_fallbacks" VALUES(1,8,19,'','','/child','',0,0);
CREATE TABLE inbounds(id INTEGER PRIMARY KEY AUTOINCREMENT, user_id BIGINT NOT NULL DEFAULT '0', up BIGINT NOT NULL DEFAULT '0', down BIGINT NOT NULL DEFAULT '0', total BIGINT NOT NULL DEFAULT '0', remark TEXT NOT NULL DEFAULT '', sub_sort_index BIGINT NOT NULL DEFAULT '1', exclude_from_sub BOOLEAN NOT NULL DEFAULT '0', enable BOOLEAN NOT NULL DEFAULT '0', expiry_time BIGINT NOT NULL DEFAULT '0', traffic_reset TEXT NOT NULL DEFAULT 'never', traffic_reset_day BIGINT NOT NULL DEFAULT '1', last_traffic_reset_time BIGINT NOT NULL DEFAULT '0', listen TEXT NOT NULL DEFAULT '', port BIGINT NOT NULL DEFAULT '0', protocol TEXT NOT NULL DEFAULT '', settings TEXT NOT NULL DEFAULT '', stream_settings TEXT NOT NULL DEFAULT '', tag TEXT NOT NULL DEFAULT '', sniffing TEXT NOT NULL DEFAULT '', node_id BIGINT, share_addr_strategy TEXT NOT NULL DEFAULT 'node', share_addr TEXT NOT NULL DEFAULT '', disable_flow BOOLEAN NOT NULL DEFAULT '0', origin_node_guid TEXT NOT NULL DEFAULT '', ended_by TEXT NOT NULL DEFAULT '', certificates TEXT NOT NULL DEFAULT '');
INSERT INTO "inbounds" VALUES(1,1,0,0,0,'Berlin',1,0,1,0,'never',1,0,'',443,'vless','{
  "clients": [
    {
      "auth": "31be9b14f8504aeebf73a7b9fc95cafb",
      "comment": "pays yearly",
      "created_at": 1798604303462,
      "email": "ann",
      "enable": true,
      "expiryTime": 1824524303459,
      "flow": "xtls-rprx-vision",
      "group": "friends",
      "id": "0f769ded-7594-4836-a4f4-c596fb41fbb4",
      "limitIp": 0,
      "password": "f871ee47e2cf4f68aef7126f98020d5c",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "secret": "ee9663623f72a2574d4626500d092faadb7777772e6578616d706c652e636f6d",
      "security": "",
      "subId": "sub-ann",
      "tgId": 1001,
      "totalGB": 53687091200,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604303000
    },
    {
      "auth": "8f053309c9d24926bb7c78fbab6b3281",
      "comment": "",
      "created_at": 1798604304177,
      "email": "ben",
      "enable": false,
      "expiryTime": 1796012303459,
      "group": "friends",
      "id": "85ce6c50-dcdb-4c1b-b199-460f8d82614b",
      "limitIp": 0,
      "password": "be6119cf946e4c70b0113944d7b3ecaf",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-ben",
      "tgId": 0,
      "totalGB": 0,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604305000
    },
    {
      "auth": "78b7cdece75d445797a2a6fafceab6f8",
      "comment": "",
      "created_at": 1798604304271,
      "email": "carl",
      "enable": false,
      "expiryTime": 0,
      "id": "05fd6552-b2e8-4fbb-b854-49a0e0849a21",
      "limitIp": 0,
      "password": "3b9d6db92ec64813bb07a8ccc2b5d05b",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-carl",
      "tgId": 0,
      "totalGB": 10737418240,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604305000
    },
    {
      "auth": "5cdf867b5ab341dc872da4248cf8d69f",
      "comment": "",
      "created_at": 1798604304432,
      "email": "dora",
      "enable": false,
      "expiryTime": 1801196303459,
      "id": "63a47797-e202-43e0-9502-402414942188",
      "limitIp": 0,
      "password": "0c8b1f17d8dd4e02b9f8596027c43d6d",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-dora",
      "tgId": 0,
      "totalGB": 10737418240,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604305017
    },
    {
      "auth": "a60f39f2e8b045e4b328839fd0531ac0",
      "comment": "",
      "created_at": 1798604304461,
      "email": "eve",
      "enable": true,
      "expiryTime": 1806380303459,
      "id": "a627b1f8-6ce4-4782-99e5-a3f2bdc912f3",
      "limitIp": 0,
      "password": "2354512e010b492591d24d67aa935f36",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-eve",
      "tgId": 0,
      "totalGB": 0,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604306400
    },
    {
      "auth": "c8b1f4f2983f440c8c0a95b00c866677",
      "comment": "",
      "created_at": 1798604304498,
      "email": "2",
      "enable": true,
      "expiryTime": 1803788303459,
      "id": "79e6c8f1-a796-4428-9abd-498edcb475ea",
      "limitIp": 0,
      "password": "27f99d98c51d4cd9b25f7cb866b21bee",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-2",
      "tgId": 0,
      "totalGB": 5368709120,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604304000
    },
    {
      "auth": "48a0f0aa406645e49ddb264a3366d831",
      "comment": "",
      "created_at": 1798604304590,
      "email": "fay",
      "enable": true,
      "expiryTime": -2592000000,
      "id": "732f08ca-138b-4db9-be71-09260a300592",
      "limitIp": 0,
      "password": "629cfa6fa8d34019baef631d3d4febba",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-fay",
      "tgId": 0,
      "totalGB": 0,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604304000
    },
    {
      "auth": "579739fa71314180a5c56b15100ffe63",
      "comment": "",
      "created_at": 1798604304673,
      "email": "gil",
      "enable": true,
      "expiryTime": 1799468303459,
      "id": "dea5166b-7142-400a-9f56-54e301e7f9b9",
      "limitIp": 2,
      "password": "bf82e3a042604a6db17d804d3e876b3b",
      "reset": 30,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-gil",
      "tgId": 0,
      "totalGB": 21474836480,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604304000
    },
    {
      "auth": "6ff4792b4caa417c9426558589b417e5",
      "comment": "",
      "created_at": 1798604304722,
      "email": "hal",
      "enable": true,
      "expiryTime": 0,
      "id": "e8179909-acab-4d48-b3aa-fdb954840696",
      "limitIp": 0,
      "password": "780f6ebd1cfb47dbb41906c52b5762a3",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-hal",
      "tgId": 0,
      "totalGB": 21474836480,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604304000
    },
    {
      "comment": "",
      "created_at": 1798604304836,
      "email": "ivy",
      "enable": true,
      "expiryTime": 0,
      "id": "e05af0c2-dd64-45f1-98e5-54848ab718dc",
      "limitIp": 0,
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-ivy",
      "tgId": 0,
      "totalGB": 0,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604304000
    },
    {
      "auth": "ef8c56e5ac084a8c8c28c704d9f49243",
      "comment": "",
      "created_at": 1798604304861,
      "email": "jon",
      "enable": false,
      "expiryTime": 1798604323459,
      "id": "f63e3981-d9b2-443f-b48d-a3587469aff5",
      "limitIp": 0,
      "password": "b1261d70de2f43de9c5bc378ca2fc770",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-jon",
      "tgId": 0,
      "totalGB": 0,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604305017
    },
    {
      "auth": "dd653d8f2fa04afc92f2cfbb64bcedd1",
      "comment": "",
      "created_at": 1798604304906,
      "email": "kim",
      "enable": true,
      "expiryTime": 0,
      "id": "0cf699e5-8042-4d97-b885-ff7d4411bf2f",
      "limitIp": 0,
      "password": "e5d20b1cb0a24ed2bacce441a76827dd",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-kim",
      "tgId": 0,
      "totalGB": 42949672960,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604306508
    }
  ],
  "decryption": "none"
}','{"network": "tcp", "security": "reality", "realitySettings": {"target": "www.example.com:9443", "serverNames": ["www.example.com"], "privateKey": "gBSaUzH1TDhIKc4syjiNQ8w1_aSybP3k_VdGoIraFmA", "shortIds": ["0123abcd"], "settings": {"publicKey": "RvcNDuHylDvtTWvsZu3bJKB-x21VXX-tcTksMQSmlDU", "fingerprint": "chrome"}}}','in-443-tcp','{"enabled": true, "destOverride": ["http", "tls"]}',NULL,'node','',0,'','','');
INSERT INTO "inbounds" VALUES(2,1,0,0,0,'WS',1,0,1,0,'never',1,0,'',8443,'vless','{
  "clients": [
    {
      "auth": "31be9b14f8504aeebf73a7b9fc95cafb",
      "comment": "pays yearly",
      "created_at": 1798604303462,
      "email": "ann",
      "enable": true,
      "expiryTime": 1824524303459,
      "group": "friends",
      "id": "0f769ded-7594-4836-a4f4-c596fb41fbb4",
      "limitIp": 0,
      "password": "f871ee47e2cf4f68aef7126f98020d5c",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "secret": "ee9663623f72a2574d4626500d092faadb7777772e6578616d706c652e636f6d",
      "security": "",
      "subId": "sub-ann",
      "tgId": 1001,
      "totalGB": 53687091200,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604303000
    },
    {
      "auth": "8f053309c9d24926bb7c78fbab6b3281",
      "comment": "",
      "created_at": 1798604304177,
      "email": "ben",
      "enable": false,
      "expiryTime": 1796012303459,
      "group": "friends",
      "id": "85ce6c50-dcdb-4c1b-b199-460f8d82614b",
      "limitIp": 0,
      "password": "be6119cf946e4c70b0113944d7b3ecaf",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-ben",
      "tgId": 0,
      "totalGB": 0,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604305000
    },
    {
      "auth": "78b7cdece75d445797a2a6fafceab6f8",
      "comment": "",
      "created_at": 1798604304271,
      "email": "carl",
      "enable": false,
      "expiryTime": 0,
      "id": "05fd6552-b2e8-4fbb-b854-49a0e0849a21",
      "limitIp": 0,
      "password": "3b9d6db92ec64813bb07a8ccc2b5d05b",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-carl",
      "tgId": 0,
      "totalGB": 10737418240,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604305000
    },
    {
      "auth": "5cdf867b5ab341dc872da4248cf8d69f",
      "comment": "",
      "created_at": 1798604304432,
      "email": "dora",
      "enable": false,
      "expiryTime": 1801196303459,
      "id": "63a47797-e202-43e0-9502-402414942188",
      "limitIp": 0,
      "password": "0c8b1f17d8dd4e02b9f8596027c43d6d",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-dora",
      "tgId": 0,
      "totalGB": 10737418240,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604305017
    },
    {
      "auth": "a60f39f2e8b045e4b328839fd0531ac0",
      "comment": "",
      "created_at": 1798604304461,
      "email": "eve",
      "enable": true,
      "expiryTime": 1806380303459,
      "id": "a627b1f8-6ce4-4782-99e5-a3f2bdc912f3",
      "limitIp": 0,
      "password": "2354512e010b492591d24d67aa935f36",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-eve",
      "tgId": 0,
      "totalGB": 0,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604306393
    },
    {
      "auth": "c8b1f4f2983f440c8c0a95b00c866677",
      "comment": "",
      "created_at": 1798604304498,
      "email": "2",
      "enable": true,
      "expiryTime": 1803788303459,
      "id": "79e6c8f1-a796-4428-9abd-498edcb475ea",
      "limitIp": 0,
      "password": "27f99d98c51d4cd9b25f7cb866b21bee",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-2",
      "tgId": 0,
      "totalGB": 5368709120,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604304000
    },
    {
      "auth": "48a0f0aa406645e49ddb264a3366d831",
      "comment": "",
      "created_at": 1798604304590,
      "email": "fay",
      "enable": true,
      "expiryTime": -2592000000,
      "id": "732f08ca-138b-4db9-be71-09260a300592",
      "limitIp": 0,
      "password": "629cfa6fa8d34019baef631d3d4febba",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-fay",
      "tgId": 0,
      "totalGB": 0,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604304000
    },
    {
      "auth": "579739fa71314180a5c56b15100ffe63",
      "comment": "",
      "created_at": 1798604304673,
      "email": "gil",
      "enable": true,
      "expiryTime": 1799468303459,
      "id": "dea5166b-7142-400a-9f56-54e301e7f9b9",
      "limitIp": 2,
      "password": "bf82e3a042604a6db17d804d3e876b3b",
      "reset": 30,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-gil",
      "tgId": 0,
      "totalGB": 21474836480,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604304000
    },
    {
      "auth": "6ff4792b4caa417c9426558589b417e5",
      "comment": "",
      "created_at": 1798604304722,
      "email": "hal",
      "enable": true,
      "expiryTime": 0,
      "id": "e8179909-acab-4d48-b3aa-fdb954840696",
      "limitIp": 0,
      "password": "780f6ebd1cfb47dbb41906c52b5762a3",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-hal",
      "tgId": 0,
      "totalGB": 21474836480,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604304000
    },
    {
      "auth": "ef8c56e5ac084a8c8c28c704d9f49243",
      "comment": "",
      "created_at": 1798604304861,
      "email": "jon",
      "enable": false,
      "expiryTime": 1798604323459,
      "id": "f63e3981-d9b2-443f-b48d-a3587469aff5",
      "limitIp": 0,
      "password": "b1261d70de2f43de9c5bc378ca2fc770",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-jon",
      "tgId": 0,
      "totalGB": 0,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604305017
    },
    {
      "auth": "dd653d8f2fa04afc92f2cfbb64bcedd1",
      "comment": "",
      "created_at": 1798604304906,
      "email": "kim",
      "enable": true,
      "expiryTime": 0,
      "id": "0cf699e5-8042-4d97-b885-ff7d4411bf2f",
      "limitIp": 0,
      "password": "e5d20b1cb0a24ed2bacce441a76827dd",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-kim",
      "tgId": 0,
      "totalGB": 42949672960,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604306509
    },
    {
      "comment": "",
      "created_at": 1798722346717,
      "email": "lea",
      "enable": false,
      "expiryTime": 0,
      "id": "e77204f6-1df5-49c9-b324-19b3a5209d73",
      "limitIp": 0,
      "password": "10e4674a540c4b50943e2842eec25966",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-lea",
      "tgId": 0,
      "totalGB": 5368709120,
      "trafficReset": "monthly",
      "trafficResetDay": 1,
      "updated_at": 1798722346854
    },
    {
      "comment": "",
      "created_at": 1798722346801,
      "email": "max",
      "enable": false,
      "expiryTime": 1798722386714,
      "id": "9a11dd9c-40de-4b8d-82e5-07c5fe2ec30e",
      "limitIp": 0,
      "password": "85b0094dde9d49eea0dff5576499a4fe",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-max",
      "tgId": 0,
      "totalGB": 5368709120,
      "trafficReset": "monthly",
      "trafficResetDay": 1,
      "updated_at": 1798722346854
    },
    {
      "comment": "",
      "created_at": 1798722346817,
      "email": "nia",
      "enable": false,
      "expiryTime": 0,
      "id": "3635d6d0-278f-4fc6-b360-846c3cacd0cb",
      "limitIp": 0,
      "password": "fa948c8595fe4f12a63025c113980eda",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-nia",
      "tgId": 0,
      "totalGB": 5368709120,
      "trafficReset": "monthly",
      "trafficResetDay": 1,
      "updated_at": 1798722352000
    },
    {
      "comment": "",
      "created_at": 1798722346833,
      "email": "ole",
      "enable": false,
      "expiryTime": 0,
      "id": "fc2c9b34-e746-44d6-a18d-8e5c6533d610",
      "limitIp": 0,
      "password": "fc0358abc0004414a91fd47b04d139e5",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-ole",
      "tgId": 0,
      "totalGB": 5368709120,
      "trafficReset": "monthly",
      "trafficResetDay": 1,
      "updated_at": 1798722352000
    }
  ],
  "decryption": "none"
}','{"network": "ws", "security": "tls", "tlsSettings": {"serverName": "vpn.example.org", "alpn": ["h2", "http/1.1"], "certificates": [{"certificate": ["-----BEGIN CERTIFICATE-----", "MIIBpDCCAUugAwIBAgIUOudqB71Y53ke39tyhHai1YgidncwCgYIKoZIzj0EAwIw", "GjEYMBYGA1UEAwwPdnBuLmV4YW1wbGUub3JnMB4XDTI2MTIzMDA0MTc0OFoXDTM2", "MTIyNzA0MTc0OFowGjEYMBYGA1UEAwwPdnBuLmV4YW1wbGUub3JnMFkwEwYHKoZI", "zj0CAQYIKoZIzj0DAQcDQgAEe9guNtJZDYEzuTSQgKxNBcSPPdC9dvNaY2xfeix5", "eHs7V4jnYnnJcQANCd7+7jWvWeEhrsf3btlNRGeoPXhdxqNvMG0wHQYDVR0OBBYE", "FBjLDSnqUMMlrlnUVAFTA+TSomZkMB8GA1UdIwQYMBaAFBjLDSnqUMMlrlnUVAFT", "A+TSomZkMA8GA1UdEwEB/wQFMAMBAf8wGgYDVR0RBBMwEYIPdnBuLmV4YW1wbGUu", "b3JnMAoGCCqGSM49BAMCA0cAMEQCIFvF7lwdk/1DYHShXU7wjCmmxeV7pVMvgluY", "L2Kui5/iAiB4yw3KDLgAiEG+oBXN36xT8HhJKgwkXsToHxhMwLbCdQ==", "-----END CERTIFICATE-----"], "key": ["-----BEGIN PRIVATE KEY-----", "MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgzjEA3bbrbowAFRvx", "h6Oz/nLXgom0WIUi2vavjDKPIOyhRANCAAR72C420lkNgTO5NJCArE0FxI890L12", "81pjbF96LHl4eztXiOdieclxAA0J3v7uNa9Z4SGux/du2U1EZ6g9eF3G", "-----END PRIVATE KEY-----"]}], "settings": {"fingerprint": "chrome", "pinnedPeerCertSha256": ["ed1d76569441fe4c286eb301372e654d8fafba6ca9fd347c896a0c67d34f58ec"]}}, "wsSettings": {"path": "/ws", "host": ""}}','in-8443-tcp','{"enabled": true, "destOverride": ["http", "tls"]}',NULL,'node','',0,'','','[{"sha256":"ed1d76569441fe4c286eb301372e654d8fafba6ca9fd347c896a0c67d34f58ec","names":["vpn.example.org"],"notAfter":2113964268000,"trusted":false}]');
INSERT INTO "inbounds" VALUES(3,1,0,0,0,'XHTTP',1,0,1,0,'never',1,0,'',2087,'vless','{
  "clients": [
    {
      "auth": "31be9b14f8504aeebf73a7b9fc95cafb",
      "comment": "pays yearly",
      "created_at": 1798604303462,
      "email": "ann",
      "enable": true,
      "expiryTime": 1824524303459,
      "group": "friends",
      "id": "0f769ded-7594-4836-a4f4-c596fb41fbb4",
      "limitIp": 0,
      "password": "f871ee47e2cf4f68aef7126f98020d5c",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "secret": "ee9663623f72a2574d4626500d092faadb7777772e6578616d706c652e636f6d",
      "security": "",
      "subId": "sub-ann",
      "tgId": 1001,
      "totalGB": 53687091200,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604303000
    }
  ],
  "decryption": "none"
}','{"network": "xhttp", "security": "tls", "tlsSettings": {"serverName": "vpn.example.org", "alpn": ["h2", "http/1.1"], "certificates": [{"certificate": ["-----BEGIN CERTIFICATE-----", "MIIBpDCCAUugAwIBAgIUOudqB71Y53ke39tyhHai1YgidncwCgYIKoZIzj0EAwIw", "GjEYMBYGA1UEAwwPdnBuLmV4YW1wbGUub3JnMB4XDTI2MTIzMDA0MTc0OFoXDTM2", "MTIyNzA0MTc0OFowGjEYMBYGA1UEAwwPdnBuLmV4YW1wbGUub3JnMFkwEwYHKoZI", "zj0CAQYIKoZIzj0DAQcDQgAEe9guNtJZDYEzuTSQgKxNBcSPPdC9dvNaY2xfeix5", "eHs7V4jnYnnJcQANCd7+7jWvWeEhrsf3btlNRGeoPXhdxqNvMG0wHQYDVR0OBBYE", "FBjLDSnqUMMlrlnUVAFTA+TSomZkMB8GA1UdIwQYMBaAFBjLDSnqUMMlrlnUVAFT", "A+TSomZkMA8GA1UdEwEB/wQFMAMBAf8wGgYDVR0RBBMwEYIPdnBuLmV4YW1wbGUu", "b3JnMAoGCCqGSM49BAMCA0cAMEQCIFvF7lwdk/1DYHShXU7wjCmmxeV7pVMvgluY", "L2Kui5/iAiB4yw3KDLgAiEG+oBXN36xT8HhJKgwkXsToHxhMwLbCdQ==", "-----END CERTIFICATE-----"], "key": ["-----BEGIN PRIVATE KEY-----", "MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgzjEA3bbrbowAFRvx", "h6Oz/nLXgom0WIUi2vavjDKPIOyhRANCAAR72C420lkNgTO5NJCArE0FxI890L12", "81pjbF96LHl4eztXiOdieclxAA0J3v7uNa9Z4SGux/du2U1EZ6g9eF3G", "-----END PRIVATE KEY-----"]}], "settings": {"fingerprint": "chrome", "pinnedPeerCertSha256": ["ed1d76569441fe4c286eb301372e654d8fafba6ca9fd347c896a0c67d34f58ec"]}}, "xhttpSettings": {"path": "/x", "mode": "auto"}}','in-2087-tcp','{"enabled": true, "destOverride": ["http", "tls"]}',NULL,'node','',0,'','','[{"sha256":"ed1d76569441fe4c286eb301372e654d8fafba6ca9fd347c896a0c67d34f58ec","names":["vpn.example.org"],"notAfter":2113964268000,"trusted":false}]');
INSERT INTO "inbounds" VALUES(4,1,0,0,0,'gRPC',1,0,1,0,'never',1,0,'',2083,'trojan','{
  "clients": [
    {
      "auth": "31be9b14f8504aeebf73a7b9fc95cafb",
      "comment": "pays yearly",
      "created_at": 1798604303462,
      "email": "ann",
      "enable": true,
      "expiryTime": 1824524303459,
      "group": "friends",
      "id": "0f769ded-7594-4836-a4f4-c596fb41fbb4",
      "limitIp": 0,
      "password": "f871ee47e2cf4f68aef7126f98020d5c",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "secret": "ee9663623f72a2574d4626500d092faadb7777772e6578616d706c652e636f6d",
      "security": "",
      "subId": "sub-ann",
      "tgId": 1001,
      "totalGB": 53687091200,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604303000
    },
    {
      "comment": "",
      "created_at": 1798722346717,
      "email": "lea",
      "enable": false,
      "expiryTime": 0,
      "id": "e77204f6-1df5-49c9-b324-19b3a5209d73",
      "limitIp": 0,
      "password": "10e4674a540c4b50943e2842eec25966",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-lea",
      "tgId": 0,
      "totalGB": 5368709120,
      "trafficReset": "monthly",
      "trafficResetDay": 1,
      "updated_at": 1798722346854
    },
    {
      "comment": "",
      "created_at": 1798722346801,
      "email": "max",
      "enable": false,
      "expiryTime": 1798722386714,
      "id": "9a11dd9c-40de-4b8d-82e5-07c5fe2ec30e",
      "limitIp": 0,
      "password": "85b0094dde9d49eea0dff5576499a4fe",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-max",
      "tgId": 0,
      "totalGB": 5368709120,
      "trafficReset": "monthly",
      "trafficResetDay": 1,
      "updated_at": 1798722346854
    },
    {
      "comment": "",
      "created_at": 1798722346817,
      "email": "nia",
      "enable": false,
      "expiryTime": 0,
      "id": "3635d6d0-278f-4fc6-b360-846c3cacd0cb",
      "limitIp": 0,
      "password": "fa948c8595fe4f12a63025c113980eda",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-nia",
      "tgId": 0,
      "totalGB": 5368709120,
      "trafficReset": "monthly",
      "trafficResetDay": 1,
      "updated_at": 1798722352000
    },
    {
      "comment": "",
      "created_at": 1798722346833,
      "email": "ole",
      "enable": false,
      "expiryTime": 0,
      "id": "fc2c9b34-e746-44d6-a18d-8e5c6533d610",
      "limitIp": 0,
      "password": "fc0358abc0004414a91fd47b04d139e5",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-ole",
      "tgId": 0,
      "totalGB": 5368709120,
      "trafficReset": "monthly",
      "trafficResetDay": 1,
      "updated_at": 1798722352000
    }
  ]
}','{"network": "grpc", "security": "tls", "tlsSettings": {"serverName": "vpn.example.org", "alpn": ["h2", "http/1.1"], "certificates": [{"certificate": ["-----BEGIN CERTIFICATE-----", "MIIBpDCCAUugAwIBAgIUOudqB71Y53ke39tyhHai1YgidncwCgYIKoZIzj0EAwIw", "GjEYMBYGA1UEAwwPdnBuLmV4YW1wbGUub3JnMB4XDTI2MTIzMDA0MTc0OFoXDTM2", "MTIyNzA0MTc0OFowGjEYMBYGA1UEAwwPdnBuLmV4YW1wbGUub3JnMFkwEwYHKoZI", "zj0CAQYIKoZIzj0DAQcDQgAEe9guNtJZDYEzuTSQgKxNBcSPPdC9dvNaY2xfeix5", "eHs7V4jnYnnJcQANCd7+7jWvWeEhrsf3btlNRGeoPXhdxqNvMG0wHQYDVR0OBBYE", "FBjLDSnqUMMlrlnUVAFTA+TSomZkMB8GA1UdIwQYMBaAFBjLDSnqUMMlrlnUVAFT", "A+TSomZkMA8GA1UdEwEB/wQFMAMBAf8wGgYDVR0RBBMwEYIPdnBuLmV4YW1wbGUu", "b3JnMAoGCCqGSM49BAMCA0cAMEQCIFvF7lwdk/1DYHShXU7wjCmmxeV7pVMvgluY", "L2Kui5/iAiB4yw3KDLgAiEG+oBXN36xT8HhJKgwkXsToHxhMwLbCdQ==", "-----END CERTIFICATE-----"], "key": ["-----BEGIN PRIVATE KEY-----", "MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgzjEA3bbrbowAFRvx", "h6Oz/nLXgom0WIUi2vavjDKPIOyhRANCAAR72C420lkNgTO5NJCArE0FxI890L12", "81pjbF96LHl4eztXiOdieclxAA0J3v7uNa9Z4SGux/du2U1EZ6g9eF3G", "-----END PRIVATE KEY-----"]}], "settings": {"fingerprint": "chrome", "pinnedPeerCertSha256": ["ed1d76569441fe4c286eb301372e654d8fafba6ca9fd347c896a0c67d34f58ec"]}}, "grpcSettings": {"serviceName": "sync"}}','in-2083-tcp','{"enabled": true, "destOverride": ["http", "tls"]}',NULL,'node','',0,'','','[{"sha256":"ed1d76569441fe4c286eb301372e654d8fafba6ca9fd347c896a0c67d34f58ec","names":["vpn.example.org"],"notAfter":2113964268000,"trusted":false}]');
INSERT INTO "inbounds" VALUES(5,1,0,0,0,'Upgrade',1,0,1,0,'never',1,0,'',2086,'vless','{
  "clients": [
    {
      "auth": "31be9b14f8504aeebf73a7b9fc95cafb",
      "comment": "pays yearly",
      "created_at": 1798604303462,
      "email": "ann",
      "enable": true,
      "expiryTime": 1824524303459,
      "group": "friends",
      "id": "0f769ded-7594-4836-a4f4-c596fb41fbb4",
      "limitIp": 0,
      "password": "f871ee47e2cf4f68aef7126f98020d5c",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "secret": "ee9663623f72a2574d4626500d092faadb7777772e6578616d706c652e636f6d",
      "security": "",
      "subId": "sub-ann",
      "tgId": 1001,
      "totalGB": 53687091200,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604303000
    }
  ],
  "decryption": "none"
}','{"network": "httpupgrade", "security": "tls", "tlsSettings": {"serverName": "vpn.example.org", "alpn": ["h2", "http/1.1"], "certificates": [{"certificate": ["-----BEGIN CERTIFICATE-----", "MIIBpDCCAUugAwIBAgIUOudqB71Y53ke39tyhHai1YgidncwCgYIKoZIzj0EAwIw", "GjEYMBYGA1UEAwwPdnBuLmV4YW1wbGUub3JnMB4XDTI2MTIzMDA0MTc0OFoXDTM2", "MTIyNzA0MTc0OFowGjEYMBYGA1UEAwwPdnBuLmV4YW1wbGUub3JnMFkwEwYHKoZI", "zj0CAQYIKoZIzj0DAQcDQgAEe9guNtJZDYEzuTSQgKxNBcSPPdC9dvNaY2xfeix5", "eHs7V4jnYnnJcQANCd7+7jWvWeEhrsf3btlNRGeoPXhdxqNvMG0wHQYDVR0OBBYE", "FBjLDSnqUMMlrlnUVAFTA+TSomZkMB8GA1UdIwQYMBaAFBjLDSnqUMMlrlnUVAFT", "A+TSomZkMA8GA1UdEwEB/wQFMAMBAf8wGgYDVR0RBBMwEYIPdnBuLmV4YW1wbGUu", "b3JnMAoGCCqGSM49BAMCA0cAMEQCIFvF7lwdk/1DYHShXU7wjCmmxeV7pVMvgluY", "L2Kui5/iAiB4yw3KDLgAiEG+oBXN36xT8HhJKgwkXsToHxhMwLbCdQ==", "-----END CERTIFICATE-----"], "key": ["-----BEGIN PRIVATE KEY-----", "MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgzjEA3bbrbowAFRvx", "h6Oz/nLXgom0WIUi2vavjDKPIOyhRANCAAR72C420lkNgTO5NJCArE0FxI890L12", "81pjbF96LHl4eztXiOdieclxAA0J3v7uNa9Z4SGux/du2U1EZ6g9eF3G", "-----END PRIVATE KEY-----"]}], "settings": {"fingerprint": "chrome", "pinnedPeerCertSha256": ["ed1d76569441fe4c286eb301372e654d8fafba6ca9fd347c896a0c67d34f58ec"]}}, "httpupgradeSettings": {"path": "/up"}}','in-2086-tcp','{"enabled": true, "destOverride": ["http", "tls"]}',NULL,'node','',0,'','','[{"sha256":"ed1d76569441fe4c286eb301372e654d8fafba6ca9fd347c896a0c67d34f58ec","names":["vpn.example.org"],"notAfter":2113964268000,"trusted":false}]');
INSERT INTO "inbounds" VALUES(6,1,0,0,0,'VMess',1,0,1,0,'never',1,0,'',8080,'vmess','{
  "clients": [
    {
      "auth": "31be9b14f8504aeebf73a7b9fc95cafb",
      "comment": "pays yearly",
      "created_at": 1798604303462,
      "email": "ann",
      "enable": true,
      "expiryTime": 1824524303459,
      "group": "friends",
      "id": "0f769ded-7594-4836-a4f4-c596fb41fbb4",
      "limitIp": 0,
      "password": "f871ee47e2cf4f68aef7126f98020d5c",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "secret": "ee9663623f72a2574d4626500d092faadb7777772e6578616d706c652e636f6d",
      "security": "",
      "subId": "sub-ann",
      "tgId": 1001,
      "totalGB": 53687091200,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604303000
    }
  ]
}','{"network": "ws", "wsSettings": {"path": "/vm"}}','in-8080-tcp','{"enabled": true, "destOverride": ["http", "tls"]}',NULL,'node','',0,'','','');
INSERT INTO "inbounds" VALUES(7,1,0,0,0,'KCP',1,0,1,0,'never',1,0,'',8081,'vmess','{
  "clients": [
    {
      "auth": "31be9b14f8504aeebf73a7b9fc95cafb",
      "comment": "pays yearly",
      "created_at": 1798604303462,
      "email": "ann",
      "enable": true,
      "expiryTime": 1824524303459,
      "group": "friends",
      "id": "0f769ded-7594-4836-a4f4-c596fb41fbb4",
      "limitIp": 0,
      "password": "f871ee47e2cf4f68aef7126f98020d5c",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "secret": "ee9663623f72a2574d4626500d092faadb7777772e6578616d706c652e636f6d",
      "security": "",
      "subId": "sub-ann",
      "tgId": 1001,
      "totalGB": 53687091200,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604303000
    }
  ]
}','{"network": "kcp"}','in-8081-udp','{"enabled": true, "destOverride": ["http", "tls"]}',NULL,'node','',0,'','','');
INSERT INTO "inbounds" VALUES(8,1,0,0,0,'Trojan',1,0,1,0,'never',1,0,'',8446,'trojan','{
  "clients": [
    {
      "auth": "31be9b14f8504aeebf73a7b9fc95cafb",
      "comment": "pays yearly",
      "created_at": 1798604303462,
      "email": "ann",
      "enable": true,
      "expiryTime": 1824524303459,
      "group": "friends",
      "id": "0f769ded-7594-4836-a4f4-c596fb41fbb4",
      "limitIp": 0,
      "password": "f871ee47e2cf4f68aef7126f98020d5c",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "secret": "ee9663623f72a2574d4626500d092faadb7777772e6578616d706c652e636f6d",
      "security": "",
      "subId": "sub-ann",
      "tgId": 1001,
      "totalGB": 53687091200,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604303000
    }
  ]
}','{"network": "tcp", "security": "tls", "tlsSettings": {"serverName": "vpn.example.org", "alpn": ["h2", "http/1.1"], "certificates": [{"certificate": ["-----BEGIN CERTIFICATE-----", "MIIBpDCCAUugAwIBAgIUOudqB71Y53ke39tyhHai1YgidncwCgYIKoZIzj0EAwIw", "GjEYMBYGA1UEAwwPdnBuLmV4YW1wbGUub3JnMB4XDTI2MTIzMDA0MTc0OFoXDTM2", "MTIyNzA0MTc0OFowGjEYMBYGA1UEAwwPdnBuLmV4YW1wbGUub3JnMFkwEwYHKoZI", "zj0CAQYIKoZIzj0DAQcDQgAEe9guNtJZDYEzuTSQgKxNBcSPPdC9dvNaY2xfeix5", "eHs7V4jnYnnJcQANCd7+7jWvWeEhrsf3btlNRGeoPXhdxqNvMG0wHQYDVR0OBBYE", "FBjLDSnqUMMlrlnUVAFTA+TSomZkMB8GA1UdIwQYMBaAFBjLDSnqUMMlrlnUVAFT", "A+TSomZkMA8GA1UdEwEB/wQFMAMBAf8wGgYDVR0RBBMwEYIPdnBuLmV4YW1wbGUu", "b3JnMAoGCCqGSM49BAMCA0cAMEQCIFvF7lwdk/1DYHShXU7wjCmmxeV7pVMvgluY", "L2Kui5/iAiB4yw3KDLgAiEG+oBXN36xT8HhJKgwkXsToHxhMwLbCdQ==", "-----END CERTIFICATE-----"], "key": ["-----BEGIN PRIVATE KEY-----", "MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgzjEA3bbrbowAFRvx", "h6Oz/nLXgom0WIUi2vavjDKPIOyhRANCAAR72C420lkNgTO5NJCArE0FxI890L12", "81pjbF96LHl4eztXiOdieclxAA0J3v7uNa9Z4SGux/du2U1EZ6g9eF3G", "-----END PRIVATE KEY-----"]}], "settings": {"fingerprint": "chrome", "pinnedPeerCertSha256": ["ed1d76569441fe4c286eb301372e654d8fafba6ca9fd347c896a0c67d34f58ec"]}}}','in-8446-tcp','{"enabled": true, "destOverride": ["http", "tls"]}',NULL,'node','',0,'','','[{"sha256":"ed1d76569441fe4c286eb301372e654d8fafba6ca9fd347c896a0c67d34f58ec","names":["vpn.example.org"],"notAfter":2113964268000,"trusted":false}]');
INSERT INTO "inbounds" VALUES(9,1,0,0,0,'Shadow',1,0,1,0,'never',1,0,'',8388,'shadowsocks','{
  "clients": [
    {
      "auth": "31be9b14f8504aeebf73a7b9fc95cafb",
      "comment": "pays yearly",
      "created_at": 1798604303462,
      "email": "ann",
      "enable": true,
      "expiryTime": 1824524303459,
      "group": "friends",
      "id": "0f769ded-7594-4836-a4f4-c596fb41fbb4",
      "limitIp": 0,
      "password": "2UfN/9xM5Sl+y9SWC3r1Yi/pdxMbQmIHdCA0lo7rOxo=",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "secret": "ee9663623f72a2574d4626500d092faadb7777772e6578616d706c652e636f6d",
      "security": "",
      "subId": "sub-ann",
      "tgId": 1001,
      "totalGB": 53687091200,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604303000
    },
    {
      "auth": "8f053309c9d24926bb7c78fbab6b3281",
      "comment": "",
      "created_at": 1798604304177,
      "email": "ben",
      "enable": false,
      "expiryTime": 1796012303459,
      "group": "friends",
      "id": "85ce6c50-dcdb-4c1b-b199-460f8d82614b",
      "limitIp": 0,
      "password": "4Jvo7ExXMzgGqGc6SzaeoG2tU9kNpyKV+6nQ61HenNw=",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-ben",
      "tgId": 0,
      "totalGB": 0,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604305000
    },
    {
      "auth": "78b7cdece75d445797a2a6fafceab6f8",
      "comment": "",
      "created_at": 1798604304271,
      "email": "carl",
      "enable": false,
      "expiryTime": 0,
      "id": "05fd6552-b2e8-4fbb-b854-49a0e0849a21",
      "limitIp": 0,
      "password": "tuHaraMFAwa5ge9Zd3F8l89nPwYMxY11synnGqo4JVg=",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-carl",
      "tgId": 0,
      "totalGB": 10737418240,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604305000
    },
    {
      "auth": "5cdf867b5ab341dc872da4248cf8d69f",
      "comment": "",
      "created_at": 1798604304432,
      "email": "dora",
      "enable": false,
      "expiryTime": 1801196303459,
      "id": "63a47797-e202-43e0-9502-402414942188",
      "limitIp": 0,
      "password": "JJU8UOWtuR7xcZNaQ0SnKeMFXWps9iXx4tKP7LwgIxs=",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-dora",
      "tgId": 0,
      "totalGB": 10737418240,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604305017
    },
    {
      "auth": "a60f39f2e8b045e4b328839fd0531ac0",
      "comment": "",
      "created_at": 1798604304461,
      "email": "eve",
      "enable": true,
      "expiryTime": 1806380303459,
      "id": "a627b1f8-6ce4-4782-99e5-a3f2bdc912f3",
      "limitIp": 0,
      "password": "pXwe9IZtqVD7lDzzf97FiXydfbl2CcSmp2LvclJFd3c=",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-eve",
      "tgId": 0,
      "totalGB": 0,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604306394
    },
    {
      "auth": "c8b1f4f2983f440c8c0a95b00c866677",
      "comment": "",
      "created_at": 1798604304498,
      "email": "2",
      "enable": true,
      "expiryTime": 1803788303459,
      "id": "79e6c8f1-a796-4428-9abd-498edcb475ea",
      "limitIp": 0,
      "password": "xTWTkguR7RkZIqR859dPk7aA3TFS5YikL+YJOhzr7uE=",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-2",
      "tgId": 0,
      "totalGB": 5368709120,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604304000
    },
    {
      "auth": "48a0f0aa406645e49ddb264a3366d831",
      "comment": "",
      "created_at": 1798604304590,
      "email": "fay",
      "enable": true,
      "expiryTime": -2592000000,
      "id": "732f08ca-138b-4db9-be71-09260a300592",
      "limitIp": 0,
      "password": "GSkFqfesoCM0Q23QJVDttIugCkqgxkHxD1RjiDYX1F8=",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-fay",
      "tgId": 0,
      "totalGB": 0,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604304000
    },
    {
      "auth": "579739fa71314180a5c56b15100ffe63",
      "comment": "",
      "created_at": 1798604304673,
      "email": "gil",
      "enable": true,
      "expiryTime": 1799468303459,
      "id": "dea5166b-7142-400a-9f56-54e301e7f9b9",
      "limitIp": 2,
      "password": "ACfiZdxvVvyF/YV42lLq20mAuy+USxIromptSep7G/Q=",
      "reset": 30,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-gil",
      "tgId": 0,
      "totalGB": 21474836480,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604304000
    },
    {
      "auth": "6ff4792b4caa417c9426558589b417e5",
      "comment": "",
      "created_at": 1798604304722,
      "email": "hal",
      "enable": true,
      "expiryTime": 0,
      "id": "e8179909-acab-4d48-b3aa-fdb954840696",
      "limitIp": 0,
      "password": "qR40TNxZ/1cyRhG7PrZB9CPAjUYkPIO5iL1uTF7MhxU=",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-hal",
      "tgId": 0,
      "totalGB": 21474836480,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604304000
    },
    {
      "auth": "ef8c56e5ac084a8c8c28c704d9f49243",
      "comment": "",
      "created_at": 1798604304861,
      "email": "jon",
      "enable": false,
      "expiryTime": 1798604323459,
      "id": "f63e3981-d9b2-443f-b48d-a3587469aff5",
      "limitIp": 0,
      "password": "0hzb29j8u4pY0bbazfFG9eUtm+2VtuFXIwA58CVmQhQ=",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-jon",
      "tgId": 0,
      "totalGB": 0,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604305017
    },
    {
      "auth": "dd653d8f2fa04afc92f2cfbb64bcedd1",
      "comment": "",
      "created_at": 1798604304906,
      "email": "kim",
      "enable": true,
      "expiryTime": 0,
      "id": "0cf699e5-8042-4d97-b885-ff7d4411bf2f",
      "limitIp": 0,
      "password": "D3bp9mChx1Zbj1AUnVCVJ/ZVZc3caocxkMFMZZas4bQ=",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-kim",
      "tgId": 0,
      "totalGB": 42949672960,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604306509
    }
  ],
  "method": "2022-blake3-aes-256-gcm",
  "network": "tcp,udp",
  "password": "Hlxtt5jQp/GVhupPKiCeZ9T2kJF1735XUzpSYJQOqEA="
}','{"network": "tcp"}','in-8388-tcpudp','{"enabled": true, "destOverride": ["http", "tls"]}',NULL,'node','',0,'','','');
INSERT INTO "inbounds" VALUES(10,1,0,0,0,'Shadow old',1,0,1,0,'never',1,0,'',8389,'shadowsocks','{
  "clients": [
    {
      "auth": "31be9b14f8504aeebf73a7b9fc95cafb",
      "comment": "pays yearly",
      "created_at": 1798604303462,
      "email": "ann",
      "enable": true,
      "expiryTime": 1824524303459,
      "group": "friends",
      "id": "0f769ded-7594-4836-a4f4-c596fb41fbb4",
      "limitIp": 0,
      "method": "chacha20-ietf-poly1305",
      "password": "f871ee47e2cf4f68aef7126f98020d5c",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "secret": "ee9663623f72a2574d4626500d092faadb7777772e6578616d706c652e636f6d",
      "security": "",
      "subId": "sub-ann",
      "tgId": 1001,
      "totalGB": 53687091200,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604303000
    }
  ],
  "method": "chacha20-ietf-poly1305",
  "network": "tcp,udp"
}','{"network": "tcp"}','in-8389-tcpudp','{"enabled": true, "destOverride": ["http", "tls"]}',NULL,'node','',0,'','','');
INSERT INTO "inbounds" VALUES(11,1,0,0,0,'Hysteria',1,0,1,0,'never',1,0,'',8444,'hysteria','{
  "clients": [
    {
      "auth": "31be9b14f8504aeebf73a7b9fc95cafb",
      "comment": "pays yearly",
      "created_at": 1798604303462,
      "email": "ann",
      "enable": true,
      "expiryTime": 1824524303459,
      "group": "friends",
      "id": "0f769ded-7594-4836-a4f4-c596fb41fbb4",
      "limitIp": 0,
      "password": "f871ee47e2cf4f68aef7126f98020d5c",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "secret": "ee9663623f72a2574d4626500d092faadb7777772e6578616d706c652e636f6d",
      "security": "",
      "subId": "sub-ann",
      "tgId": 1001,
      "totalGB": 53687091200,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604303000
    },
    {
      "auth": "8f053309c9d24926bb7c78fbab6b3281",
      "comment": "",
      "created_at": 1798604304177,
      "email": "ben",
      "enable": false,
      "expiryTime": 1796012303459,
      "group": "friends",
      "id": "85ce6c50-dcdb-4c1b-b199-460f8d82614b",
      "limitIp": 0,
      "password": "be6119cf946e4c70b0113944d7b3ecaf",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-ben",
      "tgId": 0,
      "totalGB": 0,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604305000
    },
    {
      "auth": "78b7cdece75d445797a2a6fafceab6f8",
      "comment": "",
      "created_at": 1798604304271,
      "email": "carl",
      "enable": false,
      "expiryTime": 0,
      "id": "05fd6552-b2e8-4fbb-b854-49a0e0849a21",
      "limitIp": 0,
      "password": "3b9d6db92ec64813bb07a8ccc2b5d05b",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-carl",
      "tgId": 0,
      "totalGB": 10737418240,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604305000
    },
    {
      "auth": "5cdf867b5ab341dc872da4248cf8d69f",
      "comment": "",
      "created_at": 1798604304432,
      "email": "dora",
      "enable": false,
      "expiryTime": 1801196303459,
      "id": "63a47797-e202-43e0-9502-402414942188",
      "limitIp": 0,
      "password": "0c8b1f17d8dd4e02b9f8596027c43d6d",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-dora",
      "tgId": 0,
      "totalGB": 10737418240,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604305018
    },
    {
      "auth": "a60f39f2e8b045e4b328839fd0531ac0",
      "comment": "",
      "created_at": 1798604304461,
      "email": "eve",
      "enable": true,
      "expiryTime": 1806380303459,
      "id": "a627b1f8-6ce4-4782-99e5-a3f2bdc912f3",
      "limitIp": 0,
      "password": "2354512e010b492591d24d67aa935f36",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-eve",
      "tgId": 0,
      "totalGB": 0,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604306395
    },
    {
      "auth": "c8b1f4f2983f440c8c0a95b00c866677",
      "comment": "",
      "created_at": 1798604304498,
      "email": "2",
      "enable": true,
      "expiryTime": 1803788303459,
      "id": "79e6c8f1-a796-4428-9abd-498edcb475ea",
      "limitIp": 0,
      "password": "27f99d98c51d4cd9b25f7cb866b21bee",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-2",
      "tgId": 0,
      "totalGB": 5368709120,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604304000
    },
    {
      "auth": "48a0f0aa406645e49ddb264a3366d831",
      "comment": "",
      "created_at": 1798604304590,
      "email": "fay",
      "enable": true,
      "expiryTime": -2592000000,
      "id": "732f08ca-138b-4db9-be71-09260a300592",
      "limitIp": 0,
      "password": "629cfa6fa8d34019baef631d3d4febba",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-fay",
      "tgId": 0,
      "totalGB": 0,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604304000
    },
    {
      "auth": "579739fa71314180a5c56b15100ffe63",
      "comment": "",
      "created_at": 1798604304673,
      "email": "gil",
      "enable": true,
      "expiryTime": 1799468303459,
      "id": "dea5166b-7142-400a-9f56-54e301e7f9b9",
      "limitIp": 2,
      "password": "bf82e3a042604a6db17d804d3e876b3b",
      "reset": 30,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-gil",
      "tgId": 0,
      "totalGB": 21474836480,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604304000
    },
    {
      "auth": "6ff4792b4caa417c9426558589b417e5",
      "comment": "",
      "created_at": 1798604304722,
      "email": "hal",
      "enable": true,
      "expiryTime": 0,
      "id": "e8179909-acab-4d48-b3aa-fdb954840696",
      "limitIp": 0,
      "password": "780f6ebd1cfb47dbb41906c52b5762a3",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-hal",
      "tgId": 0,
      "totalGB": 21474836480,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604304000
    },
    {
      "auth": "ef8c56e5ac084a8c8c28c704d9f49243",
      "comment": "",
      "created_at": 1798604304861,
      "email": "jon",
      "enable": false,
      "expiryTime": 1798604323459,
      "id": "f63e3981-d9b2-443f-b48d-a3587469aff5",
      "limitIp": 0,
      "password": "b1261d70de2f43de9c5bc378ca2fc770",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-jon",
      "tgId": 0,
      "totalGB": 0,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604305018
    },
    {
      "auth": "dd653d8f2fa04afc92f2cfbb64bcedd1",
      "comment": "",
      "created_at": 1798604304906,
      "email": "kim",
      "enable": true,
      "expiryTime": 0,
      "id": "0cf699e5-8042-4d97-b885-ff7d4411bf2f",
      "limitIp": 0,
      "password": "e5d20b1cb0a24ed2bacce441a76827dd",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-kim",
      "tgId": 0,
      "totalGB": 42949672960,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604306510
    }
  ]
}','{"network": "hysteria", "security": "tls", "tlsSettings": {"serverName": "vpn.example.org", "alpn": ["h3"], "certificates": [{"certificate": ["-----BEGIN CERTIFICATE-----", "MIIBpDCCAUugAwIBAgIUOudqB71Y53ke39tyhHai1YgidncwCgYIKoZIzj0EAwIw", "GjEYMBYGA1UEAwwPdnBuLmV4YW1wbGUub3JnMB4XDTI2MTIzMDA0MTc0OFoXDTM2", "MTIyNzA0MTc0OFowGjEYMBYGA1UEAwwPdnBuLmV4YW1wbGUub3JnMFkwEwYHKoZI", "zj0CAQYIKoZIzj0DAQcDQgAEe9guNtJZDYEzuTSQgKxNBcSPPdC9dvNaY2xfeix5", "eHs7V4jnYnnJcQANCd7+7jWvWeEhrsf3btlNRGeoPXhdxqNvMG0wHQYDVR0OBBYE", "FBjLDSnqUMMlrlnUVAFTA+TSomZkMB8GA1UdIwQYMBaAFBjLDSnqUMMlrlnUVAFT", "A+TSomZkMA8GA1UdEwEB/wQFMAMBAf8wGgYDVR0RBBMwEYIPdnBuLmV4YW1wbGUu", "b3JnMAoGCCqGSM49BAMCA0cAMEQCIFvF7lwdk/1DYHShXU7wjCmmxeV7pVMvgluY", "L2Kui5/iAiB4yw3KDLgAiEG+oBXN36xT8HhJKgwkXsToHxhMwLbCdQ==", "-----END CERTIFICATE-----"], "key": ["-----BEGIN PRIVATE KEY-----", "MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgzjEA3bbrbowAFRvx", "h6Oz/nLXgom0WIUi2vavjDKPIOyhRANCAAR72C420lkNgTO5NJCArE0FxI890L12", "81pjbF96LHl4eztXiOdieclxAA0J3v7uNa9Z4SGux/du2U1EZ6g9eF3G", "-----END PRIVATE KEY-----"]}], "settings": {"fingerprint": "chrome", "pinnedPeerCertSha256": ["ed1d76569441fe4c286eb301372e654d8fafba6ca9fd347c896a0c67d34f58ec"]}}, "hysteriaSettings": {"version": 2}}','in-8444-udp','{"enabled": true, "destOverride": ["http", "tls"]}',NULL,'node','',0,'','','[{"sha256":"ed1d76569441fe4c286eb301372e654d8fafba6ca9fd347c896a0c67d34f58ec","names":["vpn.example.org"],"notAfter":2113964268000,"trusted":false}]');
INSERT INTO "inbounds" VALUES(12,1,0,0,0,'WG',1,0,1,0,'never',1,0,'',51820,'wireguard','{
  "clients": [
    {
      "allowedIPs": [
        "10.0.0.2/32"
      ],
      "auth": "31be9b14f8504aeebf73a7b9fc95cafb",
      "comment": "pays yearly",
      "created_at": 1798604303462,
      "email": "ann",
      "enable": true,
      "expiryTime": 1824524303459,
      "group": "friends",
      "id": "0f769ded-7594-4836-a4f4-c596fb41fbb4",
      "limitIp": 0,
      "password": "f871ee47e2cf4f68aef7126f98020d5c",
      "privateKey": "uEbrxlRMX/xcMbeD7lVzT4YfOnxRe4QiaBj3R/cXF3U=",
      "publicKey": "QrW8mesjP10fVSF9XC2bIbQLp/P35ZPc0j++26s4cWE=",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "secret": "ee9663623f72a2574d4626500d092faadb7777772e6578616d706c652e636f6d",
      "security": "",
      "subId": "sub-ann",
      "tgId": 1001,
      "totalGB": 53687091200,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604303000
    }
  ],
  "mtu": 1420,
  "secretKey": "AHiPV01cQE7k57W8T3EM+m8gCQSQ5hzpgDzmpG1NoE0="
}','{"network": "tcp"}','in-51820-udp','{"enabled": true, "destOverride": ["http", "tls"]}',NULL,'node','',0,'','','');
INSERT INTO "inbounds" VALUES(13,1,0,0,0,'TUIC',1,0,1,0,'never',1,0,'',8445,'tuic','{
  "certificate": "-----BEGIN CERTIFICATE-----\nMIIBpDCCAUugAwIBAgIUOudqB71Y53ke39tyhHai1YgidncwCgYIKoZIzj0EAwIw\nGjEYMBYGA1UEAwwPdnBuLmV4YW1wbGUub3JnMB4XDTI2MTIzMDA0MTc0OFoXDTM2\nMTIyNzA0MTc0OFowGjEYMBYGA1UEAwwPdnBuLmV4YW1wbGUub3JnMFkwEwYHKoZI\nzj0CAQYIKoZIzj0DAQcDQgAEe9guNtJZDYEzuTSQgKxNBcSPPdC9dvNaY2xfeix5\neHs7V4jnYnnJcQANCd7+7jWvWeEhrsf3btlNRGeoPXhdxqNvMG0wHQYDVR0OBBYE\nFBjLDSnqUMMlrlnUVAFTA+TSomZkMB8GA1UdIwQYMBaAFBjLDSnqUMMlrlnUVAFT\nA+TSomZkMA8GA1UdEwEB/wQFMAMBAf8wGgYDVR0RBBMwEYIPdnBuLmV4YW1wbGUu\nb3JnMAoGCCqGSM49BAMCA0cAMEQCIFvF7lwdk/1DYHShXU7wjCmmxeV7pVMvgluY\nL2Kui5/iAiB4yw3KDLgAiEG+oBXN36xT8HhJKgwkXsToHxhMwLbCdQ==\n-----END CERTIFICATE-----\n",
  "clients": [
    {
      "auth": "31be9b14f8504aeebf73a7b9fc95cafb",
      "comment": "pays yearly",
      "created_at": 1798604303462,
      "email": "ann",
      "enable": true,
      "expiryTime": 1824524303459,
      "group": "friends",
      "id": "0f769ded-7594-4836-a4f4-c596fb41fbb4",
      "limitIp": 0,
      "password": "f871ee47e2cf4f68aef7126f98020d5c",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "secret": "ee9663623f72a2574d4626500d092faadb7777772e6578616d706c652e636f6d",
      "security": "",
      "subId": "sub-ann",
      "tgId": 1001,
      "totalGB": 53687091200,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604303000
    }
  ],
  "private_key": "-----BEGIN PRIVATE KEY-----\nMIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgzjEA3bbrbowAFRvx\nh6Oz/nLXgom0WIUi2vavjDKPIOyhRANCAAR72C420lkNgTO5NJCArE0FxI890L12\n81pjbF96LHl4eztXiOdieclxAA0J3v7uNa9Z4SGux/du2U1EZ6g9eF3G\n-----END PRIVATE KEY-----\n",
  "sni": "vpn.example.org"
}','','in-8445-udp','{"enabled": true, "destOverride": ["http", "tls"]}',NULL,'node','',0,'','','[{"sha256":"ed1d76569441fe4c286eb301372e654d8fafba6ca9fd347c896a0c67d34f58ec","names":["vpn.example.org"],"notAfter":2113964268000,"trusted":false}]');
INSERT INTO "inbounds" VALUES(14,1,0,0,0,'Amnezia',1,0,1,0,'never',1,0,'',51821,'amneziawg','{
  "clients": [
    {
      "allowedIPs": [
        "10.8.1.2/32"
      ],
      "auth": "31be9b14f8504aeebf73a7b9fc95cafb",
      "comment": "pays yearly",
      "created_at": 1798604303462,
      "email": "ann",
      "enable": true,
      "expiryTime": 1824524303459,
      "group": "friends",
      "id": "0f769ded-7594-4836-a4f4-c596fb41fbb4",
      "limitIp": 0,
      "password": "f871ee47e2cf4f68aef7126f98020d5c",
      "privateKey": "2LCNVGcwWBG9watPAqP2co/YLZSir+8uHQ2FS/+6UFg=",
      "publicKey": "nnRPDFA+QFkNpylgIKrrzCp/UfPcl4G/Clb2ogGpPRc=",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "secret": "ee9663623f72a2574d4626500d092faadb7777772e6578616d706c652e636f6d",
      "security": "",
      "subId": "sub-ann",
      "tgId": 1001,
      "totalGB": 53687091200,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604303000
    }
  ],
  "server": {
    "disableCookies": false,
    "h1": "",
    "h2": "",
    "h3": "",
    "h4": "",
    "jc": 0,
    "jmax": 0,
    "jmin": 0,
    "primaryDns": "",
    "privateKey": "yJTcMgifyGTkEYb509uRHf48CKiWP6dYU9JR9r6M0mY=",
    "publicKey": "77d4eDgWbXCWEi7zNeN3dFOVkWik2xS1jnLix140siA=",
    "randomTrailers": false,
    "s1": 0,
    "s2": 0,
    "s3": 0,
    "s4": 0,
    "secondaryDns": "",
    "subnetCidr": 0,
    "subnetIp": "10.8.1.0"
  }
}','','in-51821-udp','{"enabled": true, "destOverride": ["http", "tls"]}',NULL,'node','',0,'','','');
INSERT INTO "inbounds" VALUES(15,1,0,0,0,'Telegram',1,0,1,0,'never',1,0,'',8447,'mtproto','{
  "clients": [
    {
      "auth": "31be9b14f8504aeebf73a7b9fc95cafb",
      "comment": "pays yearly",
      "created_at": 1798604303462,
      "email": "ann",
      "enable": true,
      "expiryTime": 1824524303459,
      "group": "friends",
      "id": "0f769ded-7594-4836-a4f4-c596fb41fbb4",
      "limitIp": 0,
      "password": "f871ee47e2cf4f68aef7126f98020d5c",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "secret": "ee9663623f72a2574d4626500d092faadb7777772e6578616d706c652e636f6d",
      "security": "",
      "subId": "sub-ann",
      "tgId": 1001,
      "totalGB": 53687091200,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604303000
    }
  ],
  "domain": "www.example.com",
  "fakeTlsDomain": "www.example.com"
}','','in-8447-tcp','{"enabled": true, "destOverride": ["http", "tls"]}',NULL,'listen','',0,'','','');
INSERT INTO "inbounds" VALUES(16,1,0,0,0,'Mixed',1,0,1,0,'never',1,0,'',1080,'mixed','{"clients": [], "auth": "password", "accounts": [{"user": "u", "pass": "p"}]}','','in-1080-tcp','{"enabled": true, "destOverride": ["http", "tls"]}',NULL,'node','',0,'','','');
INSERT INTO "inbounds" VALUES(17,1,0,0,0,'HTTP',1,0,1,0,'never',1,0,'',1081,'http','{"clients": [], "accounts": [{"user": "u", "pass": "p"}]}','','in-1081-tcp','{"enabled": true, "destOverride": ["http", "tls"]}',NULL,'node','',0,'','','');
INSERT INTO "inbounds" VALUES(18,1,0,0,0,'Tunnel',1,0,1,0,'never',1,0,'',1082,'tunnel','{"clients": [], "address": "192.0.2.1", "port": 53, "network": "tcp,udp"}','{"network": "tcp"}','in-1082-tcpudp','{"enabled": true, "destOverride": ["http", "tls"]}',NULL,'node','',0,'','','');
INSERT INTO "inbounds" VALUES(19,1,0,0,0,'Behind',1,0,1,0,'never',1,0,'127.0.0.1',8085,'vless','{
  "clients": [
    {
      "auth": "31be9b14f8504aeebf73a7b9fc95cafb",
      "comment": "pays yearly",
      "created_at": 1798604303462,
      "email": "ann",
      "enable": true,
      "expiryTime": 1824524303459,
      "group": "friends",
      "id": "0f769ded-7594-4836-a4f4-c596fb41fbb4",
      "limitIp": 0,
      "password": "f871ee47e2cf4f68aef7126f98020d5c",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "secret": "ee9663623f72a2574d4626500d092faadb7777772e6578616d706c652e636f6d",
      "security": "",
      "subId": "sub-ann",
      "tgId": 1001,
      "totalGB": 53687091200,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604304000
    }
  ],
  "decryption": "none"
}','{"network": "ws", "wsSettings": {"path": "/child"}}','in-8085-tcp','{"enabled": true, "destOverride": ["http", "tls"]}',NULL,'node','',0,'','','');
INSERT INTO "inbounds" VALUES(23,1,0,0,0,'Far',1,0,1,0,'never',1,0,'',4444,'vless','{
  "clients": [
    {
      "allowedIPs": [
        "10.0.0.2/32"
      ],
      "auth": "31be9b14f8504aeebf73a7b9fc95cafb",
      "comment": "pays yearly",
      "created_at": 1798604303462,
      "email": "ann",
      "enable": true,
      "expiryTime": 1824524303459,
      "group": "friends",
      "id": "0f769ded-7594-4836-a4f4-c596fb41fbb4",
      "limitIp": 0,
      "password": "f871ee47e2cf4f68aef7126f98020d5c",
      "privateKey": "uEbrxlRMX/xcMbeD7lVzT4YfOnxRe4QiaBj3R/cXF3U=",
      "publicKey": "QrW8mesjP10fVSF9XC2bIbQLp/P35ZPc0j++26s4cWE=",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "secret": "ee9663623f72a2574d4626500d092faadb7777772e6578616d706c652e636f6d",
      "security": "",
      "subId": "sub-ann",
      "tgId": 1001,
      "totalGB": 53687091200,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604308729
    },
    {
      "auth": "78b7cdece75d445797a2a6fafceab6f8",
      "comment": "",
      "created_at": 1798604304271,
      "email": "carl",
      "enable": false,
      "expiryTime": 0,
      "id": "05fd6552-b2e8-4fbb-b854-49a0e0849a21",
      "limitIp": 0,
      "password": "3b9d6db92ec64813bb07a8ccc2b5d05b",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-carl",
      "tgId": 0,
      "totalGB": 10737418240,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604306162
    },
    {
      "auth": "6ff4792b4caa417c9426558589b417e5",
      "comment": "",
      "created_at": 1798604304722,
      "email": "hal",
      "enable": true,
      "expiryTime": 0,
      "id": "e8179909-acab-4d48-b3aa-fdb954840696",
      "limitIp": 0,
      "password": "780f6ebd1cfb47dbb41906c52b5762a3",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-hal",
      "tgId": 0,
      "totalGB": 21474836480,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604306162
    },
    {
      "comment": "",
      "created_at": 1798604304836,
      "email": "ivy",
      "enable": true,
      "expiryTime": 0,
      "id": "e05af0c2-dd64-45f1-98e5-54848ab718dc",
      "limitIp": 0,
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-ivy",
      "tgId": 0,
      "totalGB": 0,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604306162
    }
  ],
  "decryption": "none"
}','{"network": "tcp"}','n1-in-4444-tcp','{"enabled": true, "destOverride": ["http", "tls"]}',1,'node','',0,'22a8b36f-d9d2-4cc8-a27d-c7eaabb9b799','','');
INSERT INTO "inbounds" VALUES(24,1,0,0,0,'Far TUIC',1,0,1,0,'never',1,0,'',4445,'tuic','{
  "certificate": "-----BEGIN CERTIFICATE-----\nMIIBpDCCAUugAwIBAgIUOudqB71Y53ke39tyhHai1YgidncwCgYIKoZIzj0EAwIw\nGjEYMBYGA1UEAwwPdnBuLmV4YW1wbGUub3JnMB4XDTI2MTIzMDA0MTc0OFoXDTM2\nMTIyNzA0MTc0OFowGjEYMBYGA1UEAwwPdnBuLmV4YW1wbGUub3JnMFkwEwYHKoZI\nzj0CAQYIKoZIzj0DAQcDQgAEe9guNtJZDYEzuTSQgKxNBcSPPdC9dvNaY2xfeix5\neHs7V4jnYnnJcQANCd7+7jWvWeEhrsf3btlNRGeoPXhdxqNvMG0wHQYDVR0OBBYE\nFBjLDSnqUMMlrlnUVAFTA+TSomZkMB8GA1UdIwQYMBaAFBjLDSnqUMMlrlnUVAFT\nA+TSomZkMA8GA1UdEwEB/wQFMAMBAf8wGgYDVR0RBBMwEYIPdnBuLmV4YW1wbGUu\nb3JnMAoGCCqGSM49BAMCA0cAMEQCIFvF7lwdk/1DYHShXU7wjCmmxeV7pVMvgluY\nL2Kui5/iAiB4yw3KDLgAiEG+oBXN36xT8HhJKgwkXsToHxhMwLbCdQ==\n-----END CERTIFICATE-----\n",
  "clients": [
    {
      "allowedIPs": [
        "10.0.0.2/32"
      ],
      "auth": "31be9b14f8504aeebf73a7b9fc95cafb",
      "comment": "pays yearly",
      "created_at": 1798604303462,
      "email": "ann",
      "enable": true,
      "expiryTime": 1824524303459,
      "group": "friends",
      "id": "0f769ded-7594-4836-a4f4-c596fb41fbb4",
      "limitIp": 0,
      "password": "f871ee47e2cf4f68aef7126f98020d5c",
      "privateKey": "uEbrxlRMX/xcMbeD7lVzT4YfOnxRe4QiaBj3R/cXF3U=",
      "publicKey": "QrW8mesjP10fVSF9XC2bIbQLp/P35ZPc0j++26s4cWE=",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "secret": "ee9663623f72a2574d4626500d092faadb7777772e6578616d706c652e636f6d",
      "security": "",
      "subId": "sub-ann",
      "tgId": 1001,
      "totalGB": 53687091200,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604308729
    }
  ],
  "private_key": "-----BEGIN PRIVATE KEY-----\nMIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgzjEA3bbrbowAFRvx\nh6Oz/nLXgom0WIUi2vavjDKPIOyhRANCAAR72C420lkNgTO5NJCArE0FxI890L12\n81pjbF96LHl4eztXiOdieclxAA0J3v7uNa9Z4SGux/du2U1EZ6g9eF3G\n-----END PRIVATE KEY-----\n",
  "sni": "vpn.example.org"
}','','n1-in-4445-udp','{"enabled": true, "destOverride": ["http", "tls"]}',1,'node','',0,'22a8b36f-d9d2-4cc8-a27d-c7eaabb9b799','','[{"sha256":"ed1d76569441fe4c286eb301372e654d8fafba6ca9fd347c896a0c67d34f58ec","names":["vpn.example.org"],"notAfter":2113964268000,"trusted":false}]');
INSERT INTO "inbounds" VALUES(25,1,0,0,0,'Paris',1,0,1,0,'never',1,0,'',4443,'vless','{"clients": [], "decryption": "none"}','{"network": "tcp", "security": "reality", "realitySettings": {"target": "www.example.com:9443", "serverNames": ["www.example.com"], "privateKey": "gBSaUzH1TDhIKc4syjiNQ8w1_aSybP3k_VdGoIraFmA", "shortIds": ["0123abcd"], "settings": {"publicKey": "RvcNDuHylDvtTWvsZu3bJKB-x21VXX-tcTksMQSmlDU", "fingerprint": "chrome"}}}','in-4443-tcp','{"enabled": true, "destOverride": ["http", "tls"]}',1,'node','',0,'22a8b36f-d9d2-4cc8-a27d-c7eaabb9b799','','');
CREATE TABLE node_client_ips(id INTEGER PRIMARY KEY AUTOINCREMENT, node_guid TEXT NOT NULL DEFAULT '', email TEXT NOT NULL DEFAULT '', ips TEXT NOT NULL DEFAULT '');
CREATE TABLE node_client_traffics(id INTEGER PRIMARY KEY AUTOINCREMENT, node_id BIGINT NOT NULL DEFAULT '0', email TEXT NOT NULL DEFAULT '', up BIGINT NOT NULL DEFAULT '0', down BIGINT NOT NULL DEFAULT '0', reset_count BIGINT, row_id BIGINT);
INSERT INTO "node_client_traffics" VALUES(5,1,'ann',0,0,0,1);
INSERT INTO "node_client_traffics" VALUES(6,1,'carl',0,0,0,2);
INSERT INTO "node_client_traffics" VALUES(7,1,'hal',0,0,0,3);
INSERT INTO "node_client_traffics" VALUES(8,1,'ivy',0,0,0,4);
CREATE TABLE node_pending_inbound_resets(id INTEGER PRIMARY KEY AUTOINCREMENT, inbound_id BIGINT NOT NULL DEFAULT '0', queued_at BIGINT NOT NULL DEFAULT '0');
CREATE TABLE node_pending_resets(id INTEGER PRIMARY KEY AUTOINCREMENT, node_id BIGINT NOT NULL DEFAULT '0', email TEXT NOT NULL DEFAULT '', queued_at BIGINT NOT NULL DEFAULT '0');
CREATE TABLE node_seen_inbounds(id INTEGER PRIMARY KEY AUTOINCREMENT, node_id BIGINT NOT NULL DEFAULT '0', inbound_id BIGINT NOT NULL DEFAULT '0', id_there BIGINT NOT NULL DEFAULT '0', tag TEXT NOT NULL DEFAULT '', tag_here TEXT NOT NULL DEFAULT '', settings TEXT NOT NULL DEFAULT '', form TEXT NOT NULL DEFAULT '');
INSERT INTO "node_seen_inbounds" VALUES(8,1,23,2,'in-4444-tcp','n1-in-4444-tcp','{
  "clients": [
    {
      "allowedIPs": [
        "10.0.0.2/32"
      ],
      "auth": "31be9b14f8504aeebf73a7b9fc95cafb",
      "comment": "pays yearly",
      "created_at": 1798604303462,
      "email": "ann",
      "enable": true,
      "expiryTime": 1824524303459,
      "group": "friends",
      "id": "0f769ded-7594-4836-a4f4-c596fb41fbb4",
      "limitIp": 0,
      "password": "f871ee47e2cf4f68aef7126f98020d5c",
      "privateKey": "uEbrxlRMX/xcMbeD7lVzT4YfOnxRe4QiaBj3R/cXF3U=",
      "publicKey": "QrW8mesjP10fVSF9XC2bIbQLp/P35ZPc0j++26s4cWE=",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "secret": "ee9663623f72a2574d4626500d092faadb7777772e6578616d706c652e636f6d",
      "security": "",
      "subId": "sub-ann",
      "tgId": 1001,
      "totalGB": 53687091200,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604308729
    },
    {
      "auth": "78b7cdece75d445797a2a6fafceab6f8",
      "comment": "",
      "created_at": 1798604304271,
      "email": "carl",
      "enable": false,
      "expiryTime": 0,
      "id": "05fd6552-b2e8-4fbb-b854-49a0e0849a21",
      "limitIp": 0,
      "password": "3b9d6db92ec64813bb07a8ccc2b5d05b",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-carl",
      "tgId": 0,
      "totalGB": 10737418240,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604306162
    },
    {
      "auth": "6ff4792b4caa417c9426558589b417e5",
      "comment": "",
      "created_at": 1798604304722,
      "email": "hal",
      "enable": true,
      "expiryTime": 0,
      "id": "e8179909-acab-4d48-b3aa-fdb954840696",
      "limitIp": 0,
      "password": "780f6ebd1cfb47dbb41906c52b5762a3",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-hal",
      "tgId": 0,
      "totalGB": 21474836480,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604306162
    },
    {
      "comment": "",
      "created_at": 1798604304836,
      "email": "ivy",
      "enable": true,
      "expiryTime": 0,
      "id": "e05af0c2-dd64-45f1-98e5-54848ab718dc",
      "limitIp": 0,
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "security": "",
      "subId": "sub-ivy",
      "tgId": 0,
      "totalGB": 0,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604306162
    }
  ],
  "decryption": "none"
}','{"id":0,"up":0,"down":0,"total":0,"remark":"Far","subSortIndex":1,"excludeFromSub":false,"enable":true,"expiryTime":0,"trafficReset":"never","trafficResetDay":1,"lastTrafficResetTime":0,"listen":"","port":4444,"protocol":"vless","settings":null,"streamSettings":{"network": "tcp"},"tag":"","sniffing":{"enabled": true, "destOverride": ["http", "tls"]},"shareAddrStrategy":"node","shareAddr":"","disableFlow":false,"clientStats":[]}');
INSERT INTO "node_seen_inbounds" VALUES(9,1,24,3,'in-4445-udp','n1-in-4445-udp','{
  "certificate": "-----BEGIN CERTIFICATE-----\nMIIBpDCCAUugAwIBAgIUOudqB71Y53ke39tyhHai1YgidncwCgYIKoZIzj0EAwIw\nGjEYMBYGA1UEAwwPdnBuLmV4YW1wbGUub3JnMB4XDTI2MTIzMDA0MTc0OFoXDTM2\nMTIyNzA0MTc0OFowGjEYMBYGA1UEAwwPdnBuLmV4YW1wbGUub3JnMFkwEwYHKoZI\nzj0CAQYIKoZIzj0DAQcDQgAEe9guNtJZDYEzuTSQgKxNBcSPPdC9dvNaY2xfeix5\neHs7V4jnYnnJcQANCd7+7jWvWeEhrsf3btlNRGeoPXhdxqNvMG0wHQYDVR0OBBYE\nFBjLDSnqUMMlrlnUVAFTA+TSomZkMB8GA1UdIwQYMBaAFBjLDSnqUMMlrlnUVAFT\nA+TSomZkMA8GA1UdEwEB/wQFMAMBAf8wGgYDVR0RBBMwEYIPdnBuLmV4YW1wbGUu\nb3JnMAoGCCqGSM49BAMCA0cAMEQCIFvF7lwdk/1DYHShXU7wjCmmxeV7pVMvgluY\nL2Kui5/iAiB4yw3KDLgAiEG+oBXN36xT8HhJKgwkXsToHxhMwLbCdQ==\n-----END CERTIFICATE-----\n",
  "clients": [
    {
      "allowedIPs": [
        "10.0.0.2/32"
      ],
      "auth": "31be9b14f8504aeebf73a7b9fc95cafb",
      "comment": "pays yearly",
      "created_at": 1798604303462,
      "email": "ann",
      "enable": true,
      "expiryTime": 1824524303459,
      "group": "friends",
      "id": "0f769ded-7594-4836-a4f4-c596fb41fbb4",
      "limitIp": 0,
      "password": "f871ee47e2cf4f68aef7126f98020d5c",
      "privateKey": "uEbrxlRMX/xcMbeD7lVzT4YfOnxRe4QiaBj3R/cXF3U=",
      "publicKey": "QrW8mesjP10fVSF9XC2bIbQLp/P35ZPc0j++26s4cWE=",
      "reset": 0,
      "resetDay": 0,
      "resetMax": 0,
      "resetWeekday": 0,
      "secret": "ee9663623f72a2574d4626500d092faadb7777772e6578616d706c652e636f6d",
      "security": "",
      "subId": "sub-ann",
      "tgId": 1001,
      "totalGB": 53687091200,
      "trafficReset": "never",
      "trafficResetDay": 1,
      "updated_at": 1798604308729
    }
  ],
  "private_key": "-----BEGIN PRIVATE KEY-----\nMIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgzjEA3bbrbowAFRvx\nh6Oz/nLXgom0WIUi2vavjDKPIOyhRANCAAR72C420lkNgTO5NJCArE0FxI890L12\n81pjbF96LHl4eztXiOdieclxAA0J3v7uNa9Z4SGux/du2U1EZ6g9eF3G\n-----END PRIVATE KEY-----\n",
  "sni": "vpn.example.org"
}','{"id":0,"up":0,"down":0,"total":0,"remark":"Far TUIC","subSortIndex":1,"excludeFromSub":false,"enable":true,"expiryTime":0,"trafficReset":"never","trafficResetDay":1,"lastTrafficResetTime":0,"listen":"","port":4445,"protocol":"tuic","settings":null,"streamSettings":null,"tag":"","sniffing":{"enabled": true, "destOverride": ["http", "tls"]},"shareAddrStrategy":"node","shareAddr":"","disableFlow":false,"clientStats":[]}');
INSERT INTO "node_seen_inbounds" VALUES(10,1,25,1,'in-4443-tcp','in-4443-tcp','{"clients": [], "decryption": "none"}','{"id":0,"up":0,"down":0,"total":0,"remark":"Paris","subSortIndex":1,"excludeFromSub":false,"enable":true,"expiryTime":0,"trafficReset":"never","trafficResetDay":1,"lastTrafficResetTime":0,"listen":"","port":4443,"protocol":"vless","settings":null,"streamSettings":{"network": "tcp", "security": "reality", "realitySettings": {"target": "www.example.com:9443", "serverNames": ["www.example.com"], "privateKey": "gBSaUzH1TDhIKc4syjiNQ8w1_aSybP3k_VdGoIraFmA", "shortIds": ["0123abcd"], "settings": {"publicKey": "RvcNDuHylDvtTWvsZu3bJKB-x21VXX-tcTksMQSmlDU", "fingerprint": "chrome"}}},"tag":"","sniffing":{"enabled": true, "destOverride": ["http", "tls"]},"shareAddrStrategy":"node","shareAddr":"","disableFlow":false,"clientStats":[]}');
CREATE TABLE node_sync_marks(id INTEGER PRIMARY KEY AUTOINCREMENT, master_guid TEXT NOT NULL DEFAULT '', node_id BIGINT NOT NULL DEFAULT '0', marks TEXT NOT NULL DEFAULT '');
INSERT INTO "node_sync_marks" VALUES(1,'233ce6c2-a575-4d23-bf89-dfaf477387ef',1,'1798722352652-EGwFZH6tLpVy');
CREATE TABLE nodes(id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL DEFAULT '', remark TEXT NOT NULL DEFAULT '', scheme TEXT NOT NULL DEFAULT '', address TEXT NOT NULL DEFAULT '', port BIGINT NOT NULL DEFAULT '0', base_path TEXT NOT NULL DEFAULT '', api_token TEXT NOT NULL DEFAULT '', enable BOOLEAN NOT NULL DEFAULT '1', allow_private_address BOOLEAN NOT NULL DEFAULT '0', tls_verify_mode TEXT NOT NULL DEFAULT 'verify', pinned_cert_sha256 TEXT NOT NULL DEFAULT '', inbound_sync_mode TEXT NOT NULL DEFAULT 'all', inbound_tags TEXT NOT NULL DEFAULT 'null', outbound_tag TEXT NOT NULL DEFAULT '', guid TEXT NOT NULL DEFAULT '', data_id TEXT NOT NULL DEFAULT '', status TEXT NOT NULL DEFAULT 'unknown', last_heartbeat BIGINT NOT NULL DEFAULT '0', latency_ms BIGINT NOT NULL DEFAULT '0', xray_version TEXT NOT NULL DEFAULT '', panel_version TEXT NOT NULL DEFAULT '', cpu_pct DOUBLE PRECISION NOT NULL DEFAULT '0', mem_pct DOUBLE PRECISION NOT NULL DEFAULT '0', uptime_secs BIGINT NOT NULL DEFAULT '0', unavailable_metrics TEXT NOT NULL DEFAULT 'null', net_up BIGINT NOT NULL DEFAULT '0', net_down BIGINT NOT NULL DEFAULT '0', last_error TEXT NOT NULL DEFAULT '', xray_state TEXT NOT NULL DEFAULT '', xray_error TEXT NOT NULL DEFAULT '', config_dirty BOOLEAN NOT NULL DEFAULT '0', config_dirty_at BIGINT NOT NULL DEFAULT '0', inbounds_adopted_at BIGINT NOT NULL DEFAULT '0', down_notified BOOLEAN NOT NULL DEFAULT '0', created_at BIGINT NOT NULL DEFAULT '0', updated_at BIGINT NOT NULL DEFAULT '0', clock_ahead_secs BIGINT NOT NULL DEFAULT '0');
INSERT INTO "nodes" VALUES(1,'paris','','http','127.0.0.1',8901,'/','zpFk4u2150PDtZIOnjOuZ9to6CH1HUWXdM5LMpl6HXmTS0Vi',1,1,'verify','','all','null','','22a8b36f-d9d2-4cc8-a27d-c7eaabb9b799','','online',1798722466,1,'26.7.28','3.9.1',99.999996147586529,38.421690464599344,4031,'null',0,0,'','running','',0,1798722346693,0,0,1798722346451,1798722346451,0);
CREATE TABLE outbound_subscriptions(id INTEGER PRIMARY KEY AUTOINCREMENT, remark TEXT NOT NULL DEFAULT '', url TEXT NOT NULL DEFAULT '', enabled BOOLEAN NOT NULL DEFAULT '1', allow_private BOOLEAN NOT NULL DEFAULT '0', allow_insecure BOOLEAN NOT NULL DEFAULT '0', user_agent TEXT NOT NULL DEFAULT '', tag_prefix TEXT NOT NULL DEFAULT '', update_interval BIGINT NOT NULL DEFAULT '600', priority BIGINT NOT NULL DEFAULT '0', prepend BOOLEAN NOT NULL DEFAULT '0', last_updated BIGINT NOT NULL DEFAULT '0', last_error TEXT NOT NULL DEFAULT '', last_fetched_outbounds TEXT NOT NULL DEFAULT '', link_identities TEXT NOT NULL DEFAULT '', created_at BIGINT NOT NULL DEFAULT '0', updated_at BIGINT NOT NULL DEFAULT '0', link_names TEXT NOT NULL DEFAULT '');
INSERT INTO "outbound_subscriptions" VALUES(1,'exits','http://127.0.0.1:8900/exits',1,1,0,'','exit-',600,0,0,1798604306,'','[{"protocol":"trojan","tag":"exit-far-away","settings":{"servers":[{"address":"far.example.net","port":443,"password":"secret"}]},"streamSettings":{"network":"tcp","security":"tls","tcpSettings":{"header":{"type":"none"}},"tlsSettings":{"serverName":"far.example.net","fingerprint":"","alpn":[],"echConfigList":"","verifyPeerCertByName":"","pinnedPeerCertSha256":"","cipherSuites":""}}},{"protocol":"shadowsocks","tag":"exit-ss","settings":{"servers":[{"address":"ss.example.net","port":8388,"password":"pw","method":"aes-256-gcm"}]},"streamSettings":{"network":"tcp","security":"none","tcpSettings":{"header":{"type":"none"}}}}]','{"trojan:trojan://secret@far.example.net:443?security=tls\u0026sni=far.example.net":"exit-far-away","ss:aes-256-gcm:pw@ss.example.net:8388":"exit-ss"}',1798604305101,1798604306124,'');
CREATE TABLE outbound_traffics(id INTEGER PRIMARY KEY AUTOINCREMENT, tag TEXT NOT NULL DEFAULT '', up BIGINT NOT NULL DEFAULT '0', down BIGINT NOT NULL DEFAULT '0', total BIGINT NOT NULL DEFAULT '0');
INSERT INTO "outbound_traffics" VALUES(1,'blocked',0,0,0);
INSERT INTO "outbound_traffics" VALUES(2,'direct',0,0,0);
INSERT INTO "outbound_traffics" VALUES(19,'exit-far-away',0,0,0);
INSERT INTO "outbound_traffics" VALUES(20,'exit-ss',0,0,0);
CREATE TABLE settings(id INTEGER PRIMARY KEY AUTOINCREMENT, key TEXT NOT NULL DEFAULT '', value TEXT NOT NULL DEFAULT '');
INSERT INTO "settings" VALUES(1,'webPort','2053');
INSERT INTO "settings" VALUES(2,'subPort','2096');
INSERT INTO "settings" VALUES(4,'panelGuid','233ce6c2-a575-4d23-bf89-dfaf477387ef');
INSERT INTO "settings" VALUES(5,'externalSubHwid','korvo-server-3cba42e4-c2a2-424a-95b8-0962728e25ff');
INSERT INTO "settings" VALUES(6,'datepicker','gregorian');
INSERT INTO "settings" VALUES(7,'discordAdminIds','');
INSERT INTO "settings" VALUES(8,'discordBotBackup','false');
INSERT INTO "settings" VALUES(9,'discordBotEnable','false');
INSERT INTO "settings" VALUES(10,'discordChannelId','');
INSERT INTO "settings" VALUES(11,'discordCpu','80');
INSERT INTO "settings" VALUES(12,'discordEnabledEvents','login.attempt,cpu.high,xray.crash,node.down');
INSERT INTO "settings" VALUES(13,'discordLang','en-US');
INSERT INTO "settings" VALUES(14,'discordMemory','80');
INSERT INTO "settings" VALUES(15,'discordRunTime','@daily');
INSERT INTO "settings" VALUES(16,'expireDiff','0');
INSERT INTO "settings" VALUES(17,'externalSubUserAgent','');
INSERT INTO "settings" VALUES(18,'externalTrafficInformEnable','false');
INSERT INTO "settings" VALUES(19,'externalTrafficInformURI','');
INSERT INTO "settings" VALUES(20,'happLinkEnable','false');
INSERT INTO "settings" VALUES(21,'ipLimitAllowlist','');
INSERT INTO "settings" VALUES(22,'ldapAutoCreate','false');
INSERT INTO "settings" VALUES(23,'ldapAutoDelete','false');
INSERT INTO "settings" VALUES(24,'ldapBaseDN','');
INSERT INTO "settings" VALUES(25,'ldapBindDN','');
INSERT INTO "settings" VALUES(26,'ldapDefaultExpiryDays','0');
INSERT INTO "settings" VALUES(27,'ldapDefaultLimitIP','0');
INSERT INTO "settings" VALUES(28,'ldapDefaultTotalGB','0');
INSERT INTO "settings" VALUES(29,'ldapEnable','false');
INSERT INTO "settings" VALUES(30,'ldapFlagField','');
INSERT INTO "settings" VALUES(31,'ldapHost','');
INSERT INTO "settings" VALUES(32,'ldapInboundTags','');
INSERT INTO "settings" VALUES(33,'ldapInsecureSkipVerify','false');
INSERT INTO "settings" VALUES(34,'ldapInvertFlag','false');
INSERT INTO "settings" VALUES(35,'ldapPort','389');
INSERT INTO "settings" VALUES(36,'ldapSyncCron','@every 1m');
INSERT INTO "settings" VALUES(37,'ldapTruthyValues','true,1,yes,on');
INSERT INTO "settings" VALUES(38,'ldapUseTLS','false');
INSERT INTO "settings" VALUES(39,'ldapUserAttr','mail');
INSERT INTO "settings" VALUES(40,'ldapUserFilter','(objectClass=person)');
INSERT INTO "settings" VALUES(41,'ldapVlessField','vless_enabled');
INSERT INTO "settings" VALUES(42,'nodeDownThreshold','1');
INSERT INTO "settings" VALUES(43,'outboundDownThreshold','3');
INSERT INTO "settings" VALUES(44,'pageSize','25');
INSERT INTO "settings" VALUES(45,'panelOutbound','');
INSERT INTO "settings" VALUES(46,'realityScanCandidates','www.microsoft.com:443,www.apple.com:443,www.amazon.com:443,www.nvidia.com:443,www.amd.com:443,www.intel.com:443,www.cisco.com:443,www.oracle.com:443,www.mozilla.org:443,www.samsung.com:443');
INSERT INTO "settings" VALUES(47,'remarkTemplate','{{INBOUND}}-{{EMAIL}}|📊{{TRAFFIC_LEFT}}|⏳{{DAYS_LEFT}}D');
INSERT INTO "settings" VALUES(48,'restartXrayOnClientDisable','true');
INSERT INTO "settings" VALUES(49,'sessionMaxAge','1440');
INSERT INTO "settings" VALUES(50,'smtpCpu','80');
INSERT INTO "settings" VALUES(51,'smtpEnable','false');
INSERT INTO "settings" VALUES(52,'smtpEnabledEvents','login.attempt,cpu.high,xray.crash,node.down');
INSERT INTO "settings" VALUES(53,'smtpEncryptionType','starttls');
INSERT INTO "settings" VALUES(54,'smtpFrom','');
INSERT INTO "settings" VALUES(55,'smtpFromName','');
INSERT INTO "settings" VALUES(56,'smtpHost','');
INSERT INTO "settings" VALUES(57,'smtpMemory','80');
INSERT INTO "settings" VALUES(58,'smtpPort','587');
INSERT INTO "settings" VALUES(59,'smtpTo','');
INSERT INTO "settings" VALUES(60,'smtpUsername','');
INSERT INTO "settings" VALUES(61,'subAnnounce','');
INSERT INTO "settings" VALUES(62,'subCalendarExpireInclusive','false');
INSERT INTO "settings" VALUES(63,'subCertFile','');
INSERT INTO "settings" VALUES(64,'subClashAutoDetect','true');
INSERT INTO "settings" VALUES(65,'subClashEnable','true');
INSERT INTO "settings" VALUES(66,'subClashEnableRouting','false');
INSERT INTO "settings" VALUES(67,'subClashPath','/clash/');
INSERT INTO "settings" VALUES(68,'subClashRemoteDNS','false');
INSERT INTO "settings" VALUES(69,'subClashRules','');
INSERT INTO "settings" VALUES(70,'subClashURI','');
INSERT INTO "settings" VALUES(71,'subClashUserAgentRegex','');
INSERT INTO "settings" VALUES(72,'subDomain','');
INSERT INTO "settings" VALUES(73,'subEnable','true');
INSERT INTO "settings" VALUES(74,'subEnableRouting','false');
INSERT INTO "settings" VALUES(75,'subEncrypt','true');
INSERT INTO "settings" VALUES(76,'subExpiredTemplate','⛔ {{EMAIL}} | Expired: {{EXPIRE_DATE}}');
INSERT INTO "settings" VALUES(77,'subHappAlwaysHwid','false');
INSERT INTO "settings" VALUES(78,'subHappAutoConnect','false');
INSERT INTO "settings" VALUES(79,'subHappAutoConnectType','lowestdelay');
INSERT INTO "settings" VALUES(80,'subHappAutoDetect','false');
INSERT INTO "settings" VALUES(81,'subHappColorProfile','');
INSERT INTO "settings" VALUES(82,'subHappExcludeApns','false');
INSERT INTO "settings" VALUES(83,'subHappExcludeRoutes','');
INSERT INTO "settings" VALUES(84,'subHappFallbackUrl','');
INSERT INTO "settings" VALUES(85,'subHappLocalProxyAuth','auto');
INSERT INTO "settings" VALUES(86,'subHappNewUrl','');
INSERT INTO "settings" VALUES(87,'subHappNoLimit','false');
INSERT INTO "settings" VALUES(88,'subHappNotificationExpire','false');
INSERT INTO "settings" VALUES(89,'subHappPerAppList','');
INSERT INTO "settings" VALUES(90,'subHappPerAppMode','off');
INSERT INTO "settings" VALUES(91,'subHappPingType','');
INSERT INTO "settings" VALUES(92,'subHappProviderId','');
INSERT INTO "settings" VALUES(93,'subHappSubExpire','false');
INSERT INTO "settings" VALUES(94,'subHappSubExpireButtonLink','');
INSERT INTO "settings" VALUES(95,'subHappSubInfoButtonLink','');
INSERT INTO "settings" VALUES(96,'subHappSubInfoButtonText','');
INSERT INTO "settings" VALUES(97,'subHappSubInfoColor','blue');
INSERT INTO "settings" VALUES(98,'subHappSubInfoText','');
INSERT INTO "settings" VALUES(99,'subHappTunMode','');
INSERT INTO "settings" VALUES(100,'subHappTunType','');
INSERT INTO "settings" VALUES(101,'subHideSettings','false');
INSERT INTO "settings" VALUES(102,'subHostSortMode','inbound-first');
INSERT INTO "settings" VALUES(103,'subIncyAnnounceUrl','');
INSERT INTO "settings" VALUES(104,'subIncyAppAutoDetect','false');
INSERT INTO "settings" VALUES(105,'subIncyBannerBgColor','');
INSERT INTO "settings" VALUES(106,'subIncyBannerButtonColor','');
INSERT INTO "settings" VALUES(107,'subIncyBannerButtonText','');
INSERT INTO "settings" VALUES(108,'subIncyBannerButtonUrl','');
INSERT INTO "settings" VALUES(109,'subIncyBannerText','');
INSERT INTO "settings" VALUES(110,'subIncyEnableRouting','false');
INSERT INTO "settings" VALUES(111,'subIncyFragmentInterval','');
INSERT INTO "settings" VALUES(112,'subIncyFragmentLength','');
INSERT INTO "settings" VALUES(113,'subIncyFragmentPackets','');
INSERT INTO "settings" VALUES(114,'subIncyFragmentationEnable','');
INSERT INTO "settings" VALUES(115,'subIncyHideCheck','');
INSERT INTO "settings" VALUES(116,'subIncyHideUrl','');
INSERT INTO "settings" VALUES(117,'subIncyNoLimitEnabled','');
INSERT INTO "settings" VALUES(118,'subIncyNoisesDelay','');
INSERT INTO "settings" VALUES(119,'subIncyNoisesEnable','');
INSERT INTO "settings" VALUES(120,'subIncyNoisesPacket','');
INSERT INTO "settings" VALUES(121,'subIncyNoisesType','');
INSERT INTO "settings" VALUES(122,'subIncyPerAppEnable','');
INSERT INTO "settings" VALUES(123,'subIncyPerAppList','');
INSERT INTO "settings" VALUES(124,'subIncyPerAppMode','');
INSERT INTO "settings" VALUES(125,'subIncyPremiumUrl','');
INSERT INTO "settings" VALUES(126,'subIncyProfileDescription','');
INSERT INTO "settings" VALUES(127,'subIncyResolveDnsDomain','');
INSERT INTO "settings" VALUES(128,'subIncyResolveDnsIp','');
INSERT INTO "settings" VALUES(129,'subIncyResolveEnable','');
INSERT INTO "settings" VALUES(130,'subIncyRoutingRules','');
INSERT INTO "settings" VALUES(131,'subIncySortOrder','');
INSERT INTO "settings" VALUES(132,'subIncySupportEmail','');
INSERT INTO "settings" VALUES(133,'subInfoNodeEnable','false');
INSERT INTO "settings" VALUES(134,'subJsonAlwaysArray','false');
INSERT INTO "settings" VALUES(135,'subJsonAutoDetect','false');
INSERT INTO "settings" VALUES(136,'subJsonDns','');
INSERT INTO "settings" VALUES(137,'subJsonEnable','true');
INSERT INTO "settings" VALUES(138,'subJsonFinalMask','');
INSERT INTO "settings" VALUES(139,'subJsonMux','');
INSERT INTO "settings" VALUES(140,'subJsonObservatory','');
INSERT INTO "settings" VALUES(141,'subJsonPath','/json/');
INSERT INTO "settings" VALUES(142,'subJsonRoutingRules','');
INSERT INTO "settings" VALUES(143,'subJsonRules','');
INSERT INTO "settings" VALUES(144,'subJsonURI','');
INSERT INTO "settings" VALUES(145,'subJsonUserAgentRegex','');
INSERT INTO "settings" VALUES(146,'subKeyFile','');
INSERT INTO "settings" VALUES(147,'subListen','');
INSERT INTO "settings" VALUES(148,'subPath','/sub/');
INSERT INTO "settings" VALUES(149,'subProfileMode','none');
INSERT INTO "settings" VALUES(150,'subProfileUrl','');
INSERT INTO "settings" VALUES(151,'subRoutingRules','');
INSERT INTO "settings" VALUES(152,'subShowIdentityOnAllLinks','false');
INSERT INTO "settings" VALUES(153,'subSupportUrl','https://example.org/help');
INSERT INTO "settings" VALUES(154,'subThemeDir','');
INSERT INTO "settings" VALUES(155,'subTitle','Example');
INSERT INTO "settings" VALUES(156,'subTrafficDepletedTemplate','🚫 {{EMAIL}} | Traffic Depleted | {{TRAFFIC_USED}}/{{TRAFFIC_TOTAL}}');
INSERT INTO "settings" VALUES(157,'subURI','');
INSERT INTO "settings" VALUES(158,'subUpdates','12');
INSERT INTO "settings" VALUES(159,'tgBotAPIServer','');
INSERT INTO "settings" VALUES(160,'tgBotBackup','false');
INSERT INTO "settings" VALUES(161,'tgBotChatId','');
INSERT INTO "settings" VALUES(162,'tgBotEnable','false');
INSERT INTO "settings" VALUES(163,'tgBotProxy','');
INSERT INTO "settings" VALUES(164,'tgCpu','80');
INSERT INTO "settings" VALUES(165,'tgEnabledEvents','login.attempt,cpu.high,xray.crash,node.down');
INSERT INTO "settings" VALUES(166,'tgLang','en-US');
INSERT INTO "settings" VALUES(167,'tgMemory','80');
INSERT INTO "settings" VALUES(168,'tgRunTime','@daily');
INSERT INTO "settings" VALUES(169,'timeLocation','Asia/Tehran');
INSERT INTO "settings" VALUES(170,'trafficDiff','0');
INSERT INTO "settings" VALUES(171,'trustedProxyCIDRs','127.0.0.1/32,::1/128');
INSERT INTO "settings" VALUES(172,'twoFactorEnable','false');
INSERT INTO "settings" VALUES(173,'twoFactorToken','');
INSERT INTO "settings" VALUES(174,'warpUpdateInterval','0');
INSERT INTO "settings" VALUES(175,'webBasePath','/');
INSERT INTO "settings" VALUES(176,'webCertFile','');
INSERT INTO "settings" VALUES(177,'webDomain','');
INSERT INTO "settings" VALUES(178,'webKeyFile','');
INSERT INTO "settings" VALUES(179,'webListen','');
INSERT INTO "settings" VALUES(180,'xrayTemplateConfig','{
  "log": {
    "access": "none",
    "error": "",
    "loglevel": "warning",
    "dnsLog": false
  },
  "api": {
    "services": ["HandlerService", "LoggerService", "StatsService", "RoutingService"],
    "tag": "api"
  },
  "inbounds": [
    {
      "listen": "127.0.0.1",
      "port": 62789,
      "protocol": "tunnel",
      "settings": { "rewriteAddress": "127.0.0.1" },
      "tag": "api"
    }
  ],
  "outbounds": [
    {
      "tag": "direct",
      "protocol": "freedom",
      "settings": {
        "finalRules": [
          { "action": "block", "ip": ["geoip:private"] },
          { "action": "allow" }
        ]
      }
    },
    { "tag": "blocked", "protocol": "blackhole", "settings": {} }
  ],
  "policy": {
    "levels": {
      "0": { "statsUserUplink": true, "statsUserDownlink": true, "statsUserOnline": true }
    },
    "system": {
      "statsInboundUplink": true,
      "statsInboundDownlink": true,
      "statsOutboundUplink": true,
      "statsOutboundDownlink": true
    }
  },
  "routing": {
    "domainStrategy": "AsIs",
    "rules": [
      { "type": "field", "inboundTag": ["api"], "outboundTag": "api" },
      { "type": "field", "ip": ["geoip:private"], "outboundTag": "blocked" },
      { "type": "field", "protocol": ["bittorrent"], "outboundTag": "blocked" }
    ]
  },
  "stats": {},
  "metrics": { "listen": "127.0.0.1:11112", "tag": "metrics_out" }
}');
INSERT INTO "settings" VALUES(181,'dataId','704fc1c9-f3de-4532-ac0d-1e69fea15e35');
INSERT INTO "settings" VALUES(182,'hourlyResetMade','1798720200000');
INSERT INTO "settings" VALUES(183,'dailyResetMade','1798675200000');
INSERT INTO "settings" VALUES(184,'weeklyResetMade','1798675200000');
INSERT INTO "settings" VALUES(185,'monthlyResetMade','1798675200000');
CREATE TABLE sub_balancers(id INTEGER PRIMARY KEY AUTOINCREMENT, remark TEXT NOT NULL DEFAULT '', strategy TEXT NOT NULL DEFAULT '', inbound_ids TEXT NOT NULL DEFAULT 'null', member_weights TEXT NOT NULL DEFAULT 'null', sort_order BIGINT NOT NULL DEFAULT '1', enabled BOOLEAN NOT NULL DEFAULT '0', created_at BIGINT NOT NULL DEFAULT '0', updated_at BIGINT NOT NULL DEFAULT '0');
INSERT INTO "sub_balancers" VALUES(1,'Fastest','leastPing','[1,2]','null',1,1,1798604306319,1798604306319);
CREATE TABLE tuic_traffic_receipts(id TEXT NOT NULL DEFAULT '', PRIMARY KEY(id));
INSERT INTO "tuic_traffic_receipts" VALUES('dd9337a0-e9ed-4c4d-adb6-ffa9e2e14b71');
CREATE TABLE users(id INTEGER PRIMARY KEY AUTOINCREMENT, username TEXT NOT NULL DEFAULT '', password TEXT NOT NULL DEFAULT '', login_epoch BIGINT NOT NULL DEFAULT '0');
INSERT INTO "users" VALUES(1,'admin','$2a$10$Txqi4Y3iyUDPioBUllpCzO6HW83loUYah.iR0dwfhnagFZLHgtfb.',1);
DELETE FROM "sqlite_sequence";
INSERT INTO "sqlite_sequence" VALUES('history_of_seeders',5);
INSERT INTO "sqlite_sequence" VALUES('settings',185);
INSERT INTO "sqlite_sequence" VALUES('users',1);
INSERT INTO "sqlite_sequence" VALUES('api_tokens',2);
INSERT INTO "sqlite_sequence" VALUES('inbounds',25);
INSERT INTO "sqlite_sequence" VALUES('outbound_traffics',152);
INSERT INTO "sqlite_sequence" VALUES('inbound_fallbacks',1);
INSERT INTO "sqlite_sequence" VALUES('client_traffics',71);
INSERT INTO "sqlite_sequence" VALUES('clients',29);
INSERT INTO "sqlite_sequence" VALUES('client_external_links',2);
INSERT INTO "sqlite_sequence" VALUES('outbound_subscriptions',1);
INSERT INTO "sqlite_sequence" VALUES('node_seen_inbounds',10);
INSERT INTO "sqlite_sequence" VALUES('hosts',15);
INSERT INTO "sqlite_sequence" VALUES('sub_balancers',1);
INSERT INTO "sqlite_sequence" VALUES('node_client_traffics',8);
INSERT INTO "sqlite_sequence" VALUES('client_hwids',16);
INSERT INTO "sqlite_sequence" VALUES('nodes',1);
INSERT INTO "sqlite_sequence" VALUES('node_sync_marks',4);
CREATE UNIQUE INDEX idx_api_tokens_name ON api_tokens(name);
CREATE INDEX idx_api_tokens_token ON api_tokens(token);
CREATE INDEX idx_client_external_links_client_id ON client_external_links(client_id);
CREATE INDEX idx_client_global_email ON client_global_traffics(email);
CREATE UNIQUE INDEX idx_client_groups_name ON client_groups(name);
CREATE INDEX idx_client_hwids_last_seen ON client_hwids(last_seen);
CREATE UNIQUE INDEX idx_client_hwids_sub_hash ON client_hwids(sub_id, hwid_hash);
CREATE INDEX idx_client_hwids_sub_id ON client_hwids(sub_id);
CREATE INDEX idx_client_inbounds_inbound_id ON client_inbounds(inbound_id);
CREATE UNIQUE INDEX idx_client_traffics_email ON client_traffics(email);
CREATE INDEX idx_client_traffics_inbound ON client_traffics(inbound_id);
CREATE INDEX idx_client_traffics_renew ON client_traffics(expiry_time, reset);
CREATE UNIQUE INDEX idx_clients_email ON clients(email);
CREATE INDEX idx_clients_email_lower ON clients(LOWER(email));
CREATE INDEX idx_clients_group_name ON clients(group_name);
CREATE INDEX idx_clients_limit_ip ON clients(limit_ip);
CREATE INDEX idx_clients_sub_id ON clients(sub_id);
CREATE INDEX idx_clients_tg_id ON clients(tg_id);
CREATE INDEX idx_clients_traffic_reset ON clients(traffic_reset);
CREATE UNIQUE INDEX idx_history_of_seeders_seeder_name ON history_of_seeders(seeder_name);
CREATE INDEX idx_hosts_group_id ON hosts(group_id);
CREATE INDEX idx_hosts_inbound_id ON hosts(inbound_id);
CREATE UNIQUE INDEX idx_inbound_client_ips_client_email ON inbound_client_ips(client_email);
CREATE INDEX idx_inbound_fallbacks_child_id ON inbound_fallbacks(child_id);
CREATE INDEX idx_inbound_fallbacks_master_id ON inbound_fallbacks(master_id);
CREATE INDEX idx_inbounds_node_id ON inbounds(node_id);
CREATE UNIQUE INDEX idx_inbounds_tag ON inbounds(tag);
CREATE UNIQUE INDEX idx_master_email ON client_global_traffics(master_guid, email);
CREATE UNIQUE INDEX idx_node_email ON node_client_traffics(node_id, email);
CREATE UNIQUE INDEX idx_node_pending_inbound_resets_inbound_id ON node_pending_inbound_resets(inbound_id);
CREATE UNIQUE INDEX idx_node_pending_reset ON node_pending_resets(node_id, email);
CREATE UNIQUE INDEX idx_node_seen_inbound ON node_seen_inbounds(node_id, tag);
CREATE UNIQUE INDEX idx_node_sync_mark ON node_sync_marks(master_guid, node_id);
CREATE UNIQUE INDEX idx_nodeip_guid_email ON node_client_ips(node_guid, email);
CREATE INDEX idx_nodes_guid ON nodes(guid);
CREATE UNIQUE INDEX idx_nodes_name ON nodes(name);
CREATE UNIQUE INDEX idx_outbound_traffics_tag ON outbound_traffics(tag);
CREATE INDEX idx_settings_key ON settings(key);
COMMIT;
