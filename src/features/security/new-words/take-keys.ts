import type { AppState } from "#core/hall.ts";
import { asInteger, asText, readJsonObject } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { linkV3 } from "#crypto/devices/device-link.ts";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { rotationStatement } from "#crypto/identity/rotation.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { signedBy } from "#crypto/primitives/signed-by.ts";
import { giveWay } from "../pin/account/pending-pin.ts";
import { takeIdentity } from "./finish-rotation.ts";
import { rotationKeysMessage } from "./rotation-keys.ts";
import { endedWaysBack } from "./rotation-outcome.ts";

/** A device that was served goes on with the new keys after its answer has left. */
const reconnectDelay = 1000;

/** The account's keys at one step of its moves. */
interface Keys {
  readonly signing: string;
  readonly identity: string;
  readonly pqHash: string;
}

/** The account's statements, as the relay gave them. */
type Chain = readonly Readonly<Record<string, unknown>>[];

/**
 * Another device has moved the account, and sends the new keys. They are taken when the account's own statements lead to
 * them from those that are here. "later": the relay doesn't show the move yet, or can't be asked.
 */
export async function takeRotationKeys(app: AppState, text: string): Promise<"done" | "later"> {
  const { devices, identity, log, newWords, ownRelay, relayAccountId, secureStore } = app;
  const { deviceId } = devices;
  if (!relayAccountId || !identity || !deviceId) return "later";
  const account = relayAccountId.toLowerCase();
  const refuse = (why: string): "done" => {
    log("security", "rotation_keys_refused", { why });
    return "done";
  };
  const json = readJsonObject(text);
  if (!json) return refuse("shape");
  if (json.v !== 1 || json.account !== account || json.device !== deviceId) return refuse("not_mine");
  const seq = asInteger(json.seq);
  const store = asText(json.store);
  const kept = readJsonObject(store ?? "");
  const signing = asText(kept?.signing_key);
  const identityKey = asText(kept?.identity_key);
  const isWhole = seq !== undefined && seq > 0 && store !== undefined && typeof json.sig === "string";
  if (!isWhole || kept?.account !== account || !signing || !identityKey) return refuse("shape");
  if (signing === toBase64(identity.signingPub)) return "done";
  // What came for the last ones is brought again first, since it opens with no others.
  if (newWords.hasJustMoved) return "later";
  // Anybody can send what looks like new keys, and all messages wait while the relay is asked about them.
  const waits = await newWords.waitsForKeys();
  if (seq <= (await secureStore.identityEpoch.read())) return "done";
  if (!waits) return "later";

  const chain = await ownRelay.rotationChain(account).catch(() => undefined);
  if (!chain) return "later";
  const typed = (await newWords.rotationRecord())?.mnemonic;
  // The user's new words have come into use meanwhile, and would be taken for old ones.
  if (app.identity !== identity) return "later";
  const isTyped = typed && toBase64(VelmuraIdentity.fromMnemonic(typed).signingPub) === signing;
  // The sign-in that takes the user's new words into use must not meet another change of keys. There is none with words that
  // the account has left as well.
  if (isTyped && !readSteps(chain).some(({ fields }) => fields.oldSigningKey === signing)) return "later";
  const end = followOwnChain(chain, account, seq, keysOf(identity));
  if (typeof end === "string") return end === "later" ? end : refuse(end);
  if (signing !== end.signing || identityKey !== end.identity) return refuse("keys");
  const pqHash = orNone(() => rotationStatement.pqHash(asText(kept.pq_sig_pub)));
  if (pqHash !== end.pqHash) return refuse("pq");
  if (!signedBy(end.signing, json.sig, rotationKeysMessage(account, seq, deviceId, store)))
    return refuse("sig");
  const next = orNone(() => linkV3.identityOf(store));
  if (!next || next.isHolder || toBase64(next.signingPub) !== end.signing) return refuse("secrets");
  return (await install(app, identity, next, store, seq)) ? "done" : "later";
}

export function keysOf({ identityPub, signingPub }: VelmuraIdentity): Keys {
  return { signing: toBase64(signingPub), identity: toBase64(identityPub), pqHash: "-" };
}

/** The number of the move with which the account has left these keys. */
export function endOf({ signing }: Keys, chain: Chain): number | undefined {
  return readSteps(chain).find(({ fields }) => fields.oldSigningKey === signing)?.fields.seq;
}

function readSteps(chain: Chain) {
  return chain
    .flatMap((entry) => {
      const fields = rotationStatement.parse(asText(entry.msg) ?? "");
      return fields ? [{ entry, fields }] : [];
    })
    .sort((one, other) => one.fields.seq - other.fields.seq);
}

/** Where the statements lead from these keys, or why they can't be relied on. */
export function followOwnChain(
  chain: Chain,
  account: string,
  seq: number,
  start: Keys,
): Keys | "later" | "chain" | "chain_sig" {
  let keys = start;
  let reached = 0;
  for (const { entry, fields } of readSteps(chain)) {
    if (fields.seq > seq || fields.oldSigningKey !== keys.signing) continue;
    if (fields.account !== account || !entry.committed_at) return "chain";
    if (!rotationStatement.verify(entry, { pq: true })) return "chain_sig";
    keys = { signing: fields.newSigningKey, identity: fields.newIdentityKey, pqHash: fields.newPqHash };
    reached = fields.seq;
  }
  return reached === seq ? keys : "later";
}

/** What a linked device has of its account. The history stays open to it. False when the disk didn't keep it. */
export async function keepInPlaceOfWords(
  { secureStore, storeBoot }: AppState,
  store: string,
): Promise<boolean> {
  const words = await secureStore.mnemonic.read();
  if (words) {
    const key = await storeBoot.dbKeyFromWords(words);
    await secureStore.dbKey.save(key);
    if ((await secureStore.dbKey.read()) !== key) return false;
  }
  await secureStore.linkedSecrets.save(store);
  return (await secureStore.linkedSecrets.read()) === store;
}

/** The account has other words now. */
export async function forgetLeftWords(app: AppState, words: string): Promise<void> {
  const { formerKeys, recovery, secureStore } = app;
  await formerKeys.forgetBackupKeys();
  await app.aside("seed_vault", recovery.comingBack.forget(words));
  await secureStore.phrasePending.remove();
  await secureStore.shedStage.remove();
  await secureStore.mnemonic.remove();
}

/** The words go last, so that a kill leaves either them or all that replaces them. False when the disk didn't keep it. */
async function install(
  app: AppState,
  old: VelmuraIdentity,
  next: VelmuraIdentity,
  store: string,
  seq: number,
): Promise<boolean> {
  const { clock, connection, devices, log, newWords, secureStore } = app;
  const words = await secureStore.mnemonic.read();
  await app.formerKeys.leave(old, seq);
  if (!(await keepInPlaceOfWords(app, store))) return false;
  await secureStore.rotationPending.remove();
  // What is known here of the PIN was made with the old keys. It may have been changed since, and the old one mustn't go on opening this device.
  await giveWay(app);
  await secureStore.rotationNews.save(JSON.stringify({ arrived: true, ...(await endedWaysBack(app)) }));
  if (words) await forgetLeftWords(app, words);
  // Before that, this device still has to wait for what comes for the new keys.
  await secureStore.identityEpoch.save(seq);
  await newWords.noteFinished();
  await takeIdentity(app, old, next);
  log("security", "rotation_keys_installed", { seq, words: words !== undefined });
  // What came for the new keys before they were here is brought again.
  clock.after(reconnectDelay, async () => {
    // Takes the certificate that the other device has left for this one.
    await devices.refreshDevices();
    connection.disconnect();
    return connection.connectChannel();
  });
  return true;
}
