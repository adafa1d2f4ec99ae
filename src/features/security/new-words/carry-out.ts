import { day } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import { readTime } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { signedLabel } from "#crypto/devices/signed-label.ts";
import { wordShed } from "#crypto/devices/word-shed.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { pqAuth } from "#crypto/identity/pq-auth.ts";
import { fromBase64, readBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import { pqKat } from "#crypto/primitives/pq-self-test.ts";
import { sealedSender } from "#crypto/sessions/sealed-sender.ts";
import type { VouchedDevice } from "#features/devices/certificates/vouching.ts";
import type { Answer } from "#net/channel/relay-answer.ts";
import { errorText, shortId } from "#platform/log-text.ts";
import { retentionWindow } from "#records/relay-retention.ts";
import { keysPrefix, rotationKeysMessage } from "./rotation-keys.ts";
import { type KeysOwed, readKeysOwed } from "./rotation-outcome.ts";

/** A day before the relay drops what nobody has fetched. */
const sendAgainAfter = retentionWindow - day;

/**
 * Pays what a complete move owes: the own devices get the new keys, and contacts are told. It never fails; "again": some of it was
 * in vain, and may work soon.
 */
export async function carryOutRotation(app: AppState): Promise<"again" | undefined> {
  const { connection, devices, identity, log, relayAccountId, relayChannel, secureStore, storeBoot } = app;
  try {
    let owed = readKeysOwed(await secureStore.rotationKeysOwed.read());
    if (!owed || !identity?.isHolder || !relayAccountId) return;
    if (!relayChannel?.joined || !devices.deviceId || !storeBoot.isOpen) return;
    // The new words aren't in force yet: the sign-in that brings them is cut off, and comes again.
    if (await app.newWords.rotationRecord()) return;
    if (owed.seq !== (await secureStore.identityEpoch.read()))
      return void (await secureStore.rotationKeysOwed.remove());
    const keep = (change: Partial<KeysOwed>): Promise<void> => {
      owed = { ...(owed as KeysOwed), ...change };
      return secureStore.rotationKeysOwed.save(JSON.stringify(owed));
    };
    if (!(await pqKat.run()).ok) return;
    const { from, seq } = owed;
    const { missing, vouched } = receivers(app, identity, from);
    const failures: (Answer | undefined)[] = [];
    let waiting = 0;
    for (const device of vouched) {
      const now = connection.toldByRelay;
      const sentAt = owed.sent[device.id] ?? 0;
      const isSent = now < sentAt + sendAgainAfter;
      if (isSent && (readTime(device.row.last_seen_at) ?? now) > sentAt) continue;
      waiting++;
      // Both the old and the new keys may have signed for it.
      if (isSent) continue;
      const answer = await sendKeys(app, identity, relayAccountId, seq, device);
      if (answer === "taken") {
        await keep({ sent: { ...owed.sent, [device.id]: now } });
        log("security", "rotation_keys_sent", { dev: shortId(device.id) });
      } else failures.push(answer);
    }
    if (!owed.told) {
      await tellContacts(app, seq);
      // Behind the lock there are no chats, so some weren't told.
      if (!storeBoot.isOpen) return;
      log("security", "rotation_told", { seq });
      await app.backups.run.afterBackupShareChanged("rotation");
      await keep({ told: true });
    }
    if (owed.web && !(await app.website.turnOffWebSignIn())) await keep({ web: false });
    if (missing + waiting === 0 && !owed.web) await secureStore.rotationKeysOwed.remove();
    // The line on which they leave may only just be made.
    return failures.includes("later") ? "again" : undefined;
  } catch (error) {
    if (!app.ended.aborted) log("security", "rotation_keys_fail", { e: errorText(error) });
    return undefined;
  }
}

/**
 * The relay may have made a device up, and the user may have turned one away: only those for which the account has signed,
 * before the move or since, get its keys.
 */
function receivers({ devices }: AppState, identity: VelmuraIdentity, from: string) {
  const others = devices.ownDevices.filter(
    ({ blocked, device_id }) => !blocked && device_id !== devices.deviceId,
  );
  const vouched = [toBase64(identity.signingPub), from]
    .flatMap((signingKey) => devices.signedWith(signingKey))
    .filter(({ parts, row }) => {
      const dkem = readBase64(row.cert?.dkem);
      return dkem !== undefined && deviceCertMsg.hex(dkem) === parts.kemHash;
    });
  return { vouched, missing: others.length - new Set(vouched.map(({ id }) => id)).size };
}

/** Gives the relay's answer, if there is one. */
async function sendKeys(
  { relayChannel }: AppState,
  identity: VelmuraIdentity,
  account: string,
  seq: number,
  { id, parts, row }: VouchedDevice,
): Promise<Answer | undefined> {
  const label = signedLabel(
    identity,
    { did: id, dsk: parts.signingKey, dspk: parts.signedPrekey },
    row.label ?? "",
  );
  const pq = await pqAuth.keyPair(identity);
  const store = wordShed.linkedStore(account.toLowerCase(), identity, label, pq && toBase64(pq.pk));
  const sig = toBase64(identity.sign(rotationKeysMessage(account, seq, id, store)));
  const keys = { v: 1, account: account.toLowerCase(), seq, device: id, store, sig };
  // A device may name something that is no key. The others still get theirs.
  const ciphertext = orNone(() =>
    sealedSender.sealDevice(
      { from: account, inner: keysPrefix + JSON.stringify(keys) },
      { identity: fromBase64(parts.identityKey), kem: fromBase64(String(row.cert?.dkem)) },
      account,
      id,
    ),
  );
  if (!ciphertext) return undefined;
  // While nobody sees the window, the anonymous line rests, and takes nothing until it is woken.
  await relayChannel?.whenCarrying();
  return relayChannel?.deliver({ to: account, ciphertext, type: "seal", dev: id, wake: "none" });
}

async function tellContacts(app: AppState, seq: number): Promise<void> {
  const { blocks, contacts, controls, conversations, groups, relayAccountId } = app;
  const people = conversations.all.flatMap(({ contact: { accountId: to }, group }) => {
    const isContact =
      !group && to && to !== relayAccountId && !contacts.isOfficial(to) && !blocks.isBlocked(to);
    return isContact ? { to, ctl: { op: "rot", seq } } : [];
  });
  await controls.queueAll(people);
  await groups.ownChains.gkRekeyGroups(() => true);
}
