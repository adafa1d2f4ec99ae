import type { AppState } from "#core/hall.ts";
import { asText, readJsonObject } from "#core/json.ts";
import type { LinkedPayload } from "#crypto/devices/device-link.ts";
import { forgetSeed } from "#crypto/identity/word-keys.ts";
import { toHex } from "#crypto/primitives/encoding.ts";
import { randomBytes, sameBytes } from "#crypto/primitives/primitives.ts";
import { takeIdentity } from "#features/security/new-words/finish-rotation.ts";
import { forgetLeftWords, keepInPlaceOfWords } from "#features/security/new-words/take-keys.ts";
import { resetPending, unknownIdentity } from "#features/security/onboarding/restore.ts";
import { errorText } from "#platform/log-text.ts";
import { Formers } from "#records/former-keys.ts";
import { rememberOwnCert } from "../certificates/own-cert.ts";
import { justLinked } from "../roster/roster-progress.ts";
import { LinkFailure, uncheckable } from "./link-failure.ts";

/** What the other device has sent, with settings of the account beside the keys. */
export type Payload = Readonly<Record<string, unknown>>;

/** Makes this device part of the account. What is left to do afterwards is to sign in. */
export async function takePayload(
  app: AppState,
  { former, handle, move, relay }: Payload,
  { identity, store, cert, ark }: LinkedPayload,
): Promise<void> {
  const { devices, formerKeys, handles, linking, onboarding, secureStore, storeBoot } = app;
  await adoptRelay(app, relay);
  await onboarding.forgetLink();
  await forgetUnusedWords(app);
  // The mark by which a start knows a linked device comes last: with half of this it couldn't sign in.
  await secureStore.devCert.save(JSON.stringify(cert));
  if (typeof cert.msg === "string") await rememberOwnCert(app, cert.msg);
  if (ark) await secureStore.ark.save(JSON.stringify(ark));
  if (!(await secureStore.dbKey.read())) await secureStore.dbKey.save(toHex(randomBytes(32)));
  await secureStore.linkedDevice.save(true);
  // A handle that is here already was drawn for an account that never came to be.
  if (typeof handle === "string" && handle) await handles.takeHandle(handle);
  await secureStore.rosterAsked.save(justLinked);
  await formerKeys.adopt(Formers.decode(asText(former)));
  await linking.move.follow(move);
  await secureStore.linkedSecrets.save(store);
  await beReachable(app);
  app.identity = identity;
  await devices.ensureDeviceId();
  await storeBoot.initStore();
  app.changed();
}

/** Lets a device that has its account already take part in it anew: its chats stay. At another relay, that account has another id. */
export async function takePayloadAgain(
  app: AppState,
  { former, move }: Payload,
  { identity, store, cert, ark }: LinkedPayload,
): Promise<void> {
  const { formerKeys, identity: old, linking, relayAccountId, secureStore } = app;
  const account = relayAccountId ?? (await secureStore.accountId.read());
  const isSame = readJsonObject(store)?.account === account?.toLowerCase();
  if (!old || !account || !(isSame || sameBytes(old.signingPub, identity.signingPub))) {
    throw new LinkFailure(
      "That device has another account. Show a new code, and scan it with a device that has this one.",
    );
  }
  await secureStore.devCert.save(JSON.stringify(cert));
  if (typeof cert.msg === "string") await rememberOwnCert(app, cert.msg);
  if (ark) await secureStore.ark.save(JSON.stringify(ark));
  await secureStore.linkedDevice.save(true);
  // There may be people and groups of which it hasn't heard.
  await secureStore.rosterAsked.save(justLinked);
  await linking.move.follow(move);
  const words = await secureStore.mnemonic.read();
  // This device may have missed moves to new words.
  if (!sameBytes(old.signingPub, identity.signingPub))
    await formerKeys.leave(old, (await secureStore.identityEpoch.read()) + 1);
  await formerKeys.adopt(Formers.decode(asText(former)));
  if (!(await keepInPlaceOfWords(app, store))) throw new LinkFailure(uncheckable);
  if (words) await forgetLeftWords(app, words);
  await takeIdentity(app, old, identity);
  // The token is from before, and no other relay may see it.
  await secureStore.token.remove();
}

/** The words themselves, from a device whose relay lets nobody in without them. Gives the account's handle. */
export async function takeOlderPayload(app: AppState, text: string): Promise<string | undefined> {
  const payload = readJsonObject(text) ?? {};
  const phrase = asText(payload.phrase);
  const { linking, log, recovery, secureStore } = app;
  if (phrase !== undefined) await adoptRelay(app, payload.relay);
  await secureStore.linkedDevice.save(true);
  await beReachable(app);
  const refusal = await recovery.restoreFromPhrase(phrase ?? text, {
    byLink: true,
    mayBeNew: async () => false,
  });
  // An account whose forgotten PIN has to wait is on this device all the same.
  if (refusal !== undefined && refusal !== resetPending) {
    log("error", "link_restore_fail", { err: errorText(refusal) });
    await secureStore.linkedDevice.remove();
    throw new LinkFailure(refusal === unknownIdentity ? uncheckable : refusal);
  }
  await secureStore.rosterAsked.save(justLinked);
  await linking.move.follow(payload.move);
  return phrase === undefined ? undefined : asText(payload.handle);
}

async function adoptRelay({ connection, log }: AppState, relay: unknown): Promise<void> {
  if (typeof relay !== "string" || relay === connection.relayUrl) return;
  if (!relay.startsWith("https://") || !URL.canParse(relay)) return;
  await connection.setRelayUrl(relay);
  log("device", "link_adopt_relay", { host: new URL(relay).host });
}

async function beReachable({ log, settings }: AppState): Promise<void> {
  if (settings.connectedMode) return;
  await settings.set("connectedMode", true);
  log("relay", "connect_on", { why: "device_link" });
}

/** Forgets the words of an account that was never finished here. They would be taken for this device's own at the next start. */
async function forgetUnusedWords(app: AppState): Promise<void> {
  const { secureStore, storeBoot } = app;
  if ((await secureStore.mnemonic.read()) === undefined) return;
  await secureStore.mnemonic.remove();
  forgetSeed();
  app.identity = undefined;
  // The history of that account is empty, and nothing opens it any more.
  await storeBoot.eraseHistory();
}
