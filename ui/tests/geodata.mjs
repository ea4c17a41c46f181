// Data files of the core, as its own tools write them.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'

const varint = (value) => (value < 0x80 ? [value] : [(value & 0x7f) | 0x80, ...varint(value >> 7)])
const number = (field, value) => [field << 3, ...varint(value)]
const bytes = (field, value) => [(field << 3) | 2, ...varint(value.length), ...Buffer.from(value)]

const domain = (name) => [...number(1, 2), ...bytes(2, name)]
const network = (address, prefix) => [...bytes(1, address), ...number(2, prefix)]
const category = ([code, entries]) => bytes(1, [...bytes(1, code), ...entries.flatMap((entry) => bytes(2, entry))])

/** "geosite:news" with 60 domains, "geosite:video" and "geoip:private". */
export function writeGeodata(folder) {
  const files = {
    'geosite.dat': {
      NEWS: Array.from({ length: 60 }, (_, index) => domain(`paper${index}.example`)),
      VIDEO: [domain('films.example')],
    },
    'geoip.dat': { PRIVATE: [network([10, 0, 0, 0], 8)] },
  }
  for (const [name, categories] of Object.entries(files))
    writeFileSync(join(folder, name), Buffer.from(Object.entries(categories).flatMap(category)))
}
