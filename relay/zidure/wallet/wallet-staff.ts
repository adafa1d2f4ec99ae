import { generateKeyPair } from "node:crypto";
import { promisify } from "node:util";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { denominations, mostVelm } from "#records/zidure/velm.ts";
import { blindKeyBits } from "../../server/blind-key.ts";
import { digestOf } from "../../server/digest.ts";
import { onShelf } from "../staff.ts";
import { coinKeyName } from "./coins.ts";

/** What whoever runs the relay does for the wallet. */
export const walletStaff = { keepKeys, makeKeys, topUp };

/** Makes the keys that coins are signed with, unless they are there. That takes seconds, in which a relay would answer nobody. */
async function makeKeys(folder: string): Promise<void> {
  const sql = "SELECT 1 FROM lasting_values WHERE name = ?";
  const missing = await onShelf(folder, ({ store }) =>
    denominations.filter((velm) => !store.get(sql, coinKeyName(velm))),
  );
  const make = () =>
    promisify(generateKeyPair)("rsa", {
      modulusLength: blindKeyBits,
      publicKeyEncoding: { type: "spki", format: "pem" },
      privateKeyEncoding: { type: "pkcs8", format: "pem" },
    });
  const keys = missing.map(async (velm) => [velm, (await make()).privateKey] as const);
  await keepKeys(folder, new Map(await Promise.all(keys)));
}

/** By denomination. Those that are there stay: all coins in people's hands are worth what they say by these alone. */
async function keepKeys(folder: string, keys: ReadonlyMap<number, string>): Promise<void> {
  const sql = "INSERT OR IGNORE INTO lasting_values (name, value) VALUES (?, ?)";
  await onShelf(folder, ({ store }) => {
    for (const [velm, key] of keys) store.run(sql, coinKeyName(velm), key);
  });
}

/** Gives a code that adds so many Velm to the first wallet that uses it. */
async function topUp(folder: string, amount: string): Promise<string> {
  const velm = /^\d{1,9}$/.test(amount) ? Number(amount) : 0;
  if (velm < 1 || velm > mostVelm) return `A code is for 1 to ${mostVelm} Velm.`;
  const code = `velm1.${b64u(randomBytes(32))}`;
  const sql = "INSERT INTO top_ups (digest, velm) VALUES (?, ?)";
  await onShelf(folder, ({ store }) => store.run(sql, digestOf(code), velm));
  return code;
}
