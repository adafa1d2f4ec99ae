import type { AppState } from "#core/hall.ts";
import { asText, readJsonObject } from "#core/json.ts";
import { linkV3 } from "#crypto/devices/device-link.ts";
import { signedLabel } from "#crypto/devices/signed-label.ts";
import { wordShed } from "#crypto/devices/word-shed.ts";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { pqAuth } from "#crypto/identity/pq-auth.ts";
import { fromBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import { pqKat } from "#crypto/primitives/pq-self-test.ts";
import { takeIdentity } from "#features/security/new-words/finish-rotation.ts";
import { errorText } from "#platform/log-text.ts";
import { readOwnCert } from "./certificates/own-cert.ts";

/**
 * A linked device gives up its copy of the words once another device keeps them. At the stage "cert" it waits until the
 * account's list names it as "linked"; at "ready" it drops the words after the next start, if the other one is still there then.
 * Called after each refresh of the list.
 */
export async function maybeShedWords(app: AppState, wasReady: boolean): Promise<void> {
  const { clock, devices, identity, log, secureStore } = app;
  const { deviceId } = devices;
  if (!identity?.isHolder || !deviceId) return;
  try {
    if (!(await secureStore.linkedDevice.read())) return;
    const list = asText(devices.ownDeviceList?.msg);
    const isHeld = (await devices.wordsAreElsewhere()) === true;
    const stage = await shedStageOf(app);
    if (!stage) {
      if (!devices.shedWords || !(await pqKat.run()).ok) return;
      if (!isHeld) return log("device", "shed_wait", { why: "no_holder" });
      await secureStore.shedStage.save(JSON.stringify({ s: "cert", at: clock.now() }));
      log("device", "shed_cert");
      // Not awaited: registering ends in a refresh, which would wait for the one that we are in.
      app.aside("shed_fail", devices.registerAgain());
    } else if (list && !isHeld) {
      // The other one has left meanwhile, so this device keeps them, and vouches for the others.
      await secureStore.shedStage.remove();
      log("device", "shed_refused", { why: "last_holder" });
      app.aside("shed_fail", devices.registerAgain());
    } else if (stage.s === "cert") {
      const cert = (await readOwnCert(app))?.msg ?? "";
      if (!linkedFields(cert) || !wordShed.listNames(list, deviceId, cert)) return;
      await secureStore.shedStage.save(JSON.stringify({ ...stage, s: "ready" }));
      log("device", "shed_ready");
    } else if (isHeld && wasReady) await shedWords(app, identity);
  } catch (error) {
    log("device", "shed_fail", { e: errorText(error) });
  }
}

/** Whether a start finds this device ready to drop the words. What an interrupted end has left is cleared away. */
export async function isReadyToShed(app: AppState): Promise<boolean> {
  const { mnemonic, shedStage } = app.secureStore;
  if ((await shedStageOf(app))?.s !== "ready") return false;
  if (await mnemonic.read()) return true;
  await shedStage.remove();
  return false;
}

/** The words go only when all that replaces them is known to work. */
async function shedWords(app: AppState, holder: VelmuraIdentity): Promise<void> {
  const { accounts, devices, log, recovery, secureStore } = app;
  const words = await secureStore.mnemonic.read();
  if (!words || !(await storeReplacement(app, words))) return;
  await app.formerKeys.forgetBackupKeys();
  await app.aside("seed_vault", recovery.comingBack.forget(words));
  await secureStore.phrasePending.remove();
  await secureStore.mnemonic.remove();
  const linked = await accounts.storedIdentity();
  if (linked) await takeIdentity(app, holder, linked);
  // Until then, it would sign itself a holder's certificate.
  await secureStore.shedStage.remove();
  log("device", "words_shed");
  app.aside("shed_fail", devices.registerAgain());
}

/** Stores the keys that a linked device has in place of the words. Gives whether they can be relied on. */
async function storeReplacement(app: AppState, words: string): Promise<boolean> {
  const { log, program, secureStore, storeBoot } = app;
  const account = (await secureStore.accountId.read())?.toLowerCase();
  const seed = await secureStore.deviceSeed.read();
  const cert = await readOwnCert(app);
  if (!account || !seed || !cert) return false;

  const { did, dsk, dspk } = linkV3.offerFor(fromBase64(seed), "");
  const [, owner, device, signingKey, , prekey] = linkedFields(cert.msg) ?? [];
  if (owner !== account || device !== did || signingKey !== dsk || prekey !== dspk) return skip("cert");

  const holder = VelmuraIdentity.fromMnemonic(words);
  const record = signedLabel(holder, { did, dsk, dspk }, `${program.platform.device.name} (linked)`);
  const pqPair = await pqAuth.keyPair(holder).catch(() => undefined);
  const store = wordShed.linkedStore(account, holder, record, pqPair && toBase64(pqPair.pk));
  const linked = linkV3.identityOf(store);
  if (linked.isHolder || publicKeys(linked) !== publicKeys(holder)) return skip("identity");

  const dbKey = await storeBoot.dbKeyFromWords(words);
  await secureStore.dbKey.save(dbKey);
  await secureStore.linkedSecrets.save(store);
  const readBack =
    (await secureStore.dbKey.read()) === dbKey && (await secureStore.linkedSecrets.read()) === store;
  return readBack || skip("store_readback");

  function skip(why: string): false {
    log("device", "shed_skip", { why });
    return false;
  }
}

async function shedStageOf({ secureStore }: AppState): Promise<Record<string, unknown> | undefined> {
  return readJsonObject((await secureStore.shedStage.read()) ?? "");
}

/** The fields of a certificate, if it is that of a linked device. */
function linkedFields(cert: string): string[] | undefined {
  const fields = cert.split("|");
  return fields.length === 11 && fields[7] === "linked" ? fields : undefined;
}

function publicKeys(identity: VelmuraIdentity): string {
  return [identity.identityPub, identity.signingPub, identity.signedPreKeyPub()].map(toBase64).join();
}
