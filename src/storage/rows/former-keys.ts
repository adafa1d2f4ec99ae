import { asObject, asTexts } from "#core/json.ts";

type Entries = [id: string, json: unknown][];

/** Where earlier versions kept a table in the key store, and how the JSON there is split into rows. */
interface FormerKey {
  readonly key: string;
  split(json: unknown): Entries;
}

/** Unless it is listed here, that was under the table's own name, as an object by id or a list of ids. */
export function formerKeyOf(table: string): FormerKey {
  return { key: table, split: entriesOf, ...unusual[table] };
}

const unusual: Record<string, Partial<FormerKey>> = {
  "velmura.sealed_announced": { split: sharedValue("b", "to") },
  "velmura.avatar_sent": { split: sharedValue("s", "p") },
  "velmura.peer_seal_kems": {
    key: "velmura.peer_seal",
    split: (json) => entriesOf(json).map(([peer, info]) => [peer, asObject(info)?.ek || undefined]),
  },
  "velmura.peer_device_kems": {
    key: "velmura.peer_devlists",
    split: (json) =>
      entriesOf(json).flatMap(
        ([peer, list]): Entries =>
          entriesOf(asObject(list)?.keys).map(([device, keys]) => [
            `${peer}|${device}`,
            asObject(keys)?.dkem,
          ]),
      ),
  },
};

function entriesOf(json: unknown): Entries {
  return Array.isArray(json) ? asTexts(json).map((id) => [id, true]) : Object.entries(asObject(json) ?? {});
}

/** One value in the field `value`, and those who have it in the field `ids`. */
function sharedValue(value: string, ids: string): FormerKey["split"] {
  return (json) => asTexts(asObject(json)?.[ids]).map((id) => [id, asObject(json)?.[value]]);
}
