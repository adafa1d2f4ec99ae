import { readJsonObject } from "#core/json.ts";
import { tagKey } from "#crypto/groups/group-chain.ts";
import { readBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import type { Database } from "#platform/database.ts";
import { loadSessionsByPrefix } from "../session-rows.ts";

/** Earlier versions kept the first key of each member's chain, which opens all that was ever sent under it. */
export function forgetFirstKeys(db: Database): void {
  for (const [address, state] of loadSessionsByPrefix(db, "gk:i:")) {
    const { ck0, ...chain } = readJsonObject(state) ?? {};
    const key = readBase64(ck0);
    if (!key) continue;
    const kept = JSON.stringify({ ...chain, tk: toBase64(tagKey(key)) });
    // In place, since the order of the rows tells which chain was used last.
    db.run("UPDATE sessions SET state = ? WHERE account_id = ?", kept, address);
  }
}
