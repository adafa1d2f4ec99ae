/*
 * Tells peers which devices speak for the account, and takes in what they tell of theirs. A device
 * is announced with its prekey and the account's signature over it, and the sending device names
 * itself once more in `sdev`, with its prekey beside it. On the way in, a refused signature costs
 * a device its place among those told, while one that is still vouched for stays even if the peer
 * leaves it out.
 */
import type { AppState } from "#core/hall.ts";
import { asObjects, asText } from "#core/json.ts";
import { deviceSpk } from "#crypto/devices/device-spk.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { noLimit } from "#net/channel/relay-item.ts";
import { shortId } from "#platform/log-text.ts";
import type { Json } from "#records/message.ts";

/**
 * Tells peers which devices the account has; all who may know, unless it is told whom. Gives whether there was a way
 * to do so.
 */
export async function sendDeviceSet(app: AppState, toPeer?: string): Promise<boolean> {
  const { controls, conversations, devices, gate, groups, log, relayAccountId, relayChannel, rows } = app;
  const entries = devices.speaking
    .filter(({ device_pub }) => device_pub)
    .map(({ device_id, device_pub, is_primary, spk, spk_sig }) => ({
      id: device_id,
      pub: device_pub,
      primary: is_primary,
      spk,
      spk_sig,
    }));
  // False makes `Devices` forget that it has announced this set, so that a later refresh tries
  // again. Having no peers, further down, counts as done.
  if (!relayChannel || entries.length === 0) return false;
  const known = new Set([
    ...conversations.all.flatMap(({ contact }) => contact.accountId ?? []),
    // The other members ask the relay when they first write.
    ...groups.all.flatMap(({ members }) => members.filter((member) => rows.sealAnnounced.has(member))),
  ]);
  // Anybody else would learn that somebody is here, and on what.
  const peers = (toPeer ? [toPeer] : [...known]).filter(
    (peer) => peer !== relayAccountId && gate.admits(peer, "member"),
  );
  if (peers.length === 0) return true;

  // Without it the announcement still goes out, just with no prekey for `sdev`, and the log then
  // has `spk` as false.
  const own = await ownPrekey(app).catch(() => undefined);
  const body: Json = { op: "devlist", devices: entries, sdev: devices.deviceId, ...own };
  const how = { late: noLimit, exception: "member" } as const;
  for (const peer of peers) await app.aside("devlist_fail", controls.sendControl(peer, body, how));
  log("device", "devlist_sent", { n: entries.length, peers: peers.length, spk: own !== undefined });
  return true;
}

/** This device's signed prekey, as the account vouches for it. */
async function ownPrekey({ devices, identity }: AppState): Promise<Json | undefined> {
  const { deviceId } = devices;
  if (!identity || !deviceId) return undefined;
  const spk = toBase64(identity.deviceSignedPreKeyPub());
  if (identity.isHolder) return { spk, spk_sig: toBase64(identity.sign(deviceSpk.message(deviceId, spk))) };
  const row = devices.ownDevices.find(({ device_id }) => device_id === deviceId);
  // A device without the words can't sign for the account, so it looks for a signature made
  // earlier: first the one kept from linking, then that in the relay's row, which counts only if
  // the row has the same prekey. An empty one is passed over like a missing one.
  const signature = (await devices.linkedRecord())?.spk_sig || (row?.spk === spk && row.spk_sig);
  return signature ? { spk, spk_sig: signature } : undefined;
}

/** Takes over what a peer tells of its devices, as far as the peer's account vouches for them. */
export function takeDeviceSet(app: AppState, peer: string, from: string, control: Json): void {
  const { log, peerDevices, redrive } = app;
  const told = asObjects(control.devices).flatMap(({ id, spk, spk_sig }) =>
    typeof id === "string" ? [{ id, spk: asText(spk), signature: asText(spk_sig) }] : [],
  );
  const before = new Set(peerDevices.peerDevices.get(peer)?.map(({ id }) => id));
  const spks = new Map(peerDevices.peerDeviceSpk.get(peer));
  const refused = new Set<string>();
  const sender = { id: asText(control.sdev), spk: asText(control.spk), signature: asText(control.spk_sig) };
  for (const { id, spk, signature } of [...told, sender]) {
    // With no prekey there is nothing to check, so the id isn't refused.
    if (id === undefined || spk === undefined) continue;
    if (peerDevices.adoptPeerDeviceSpk(peer, id, spk, signature)) spks.set(id, spk);
    else refused.add(id);
  }

  const taken = told.filter(({ id }) => !refused.has(id)).map(({ id, spk }) => ({ id, spk }));
  // Told A and B, of which B is refused, with A and C vouched for: `taken` is A, `leftOut` is C,
  // and the peer is recorded with A and C.
  const leftOut = peerDevices.vouchedDevices(peer).filter(({ id }) => !taken.some((one) => one.id === id));
  const records = [...taken, ...leftOut];
  const after = new Set(records.map(({ id }) => id));
  peerDevices.setPeerDevices(peer, records, spks);

  // Going from A, B to A, C keeps the size, so the ids are compared too. A new prekey alone
  // changes neither and starts nothing.
  if (after.size !== before.size || [...after].some((id) => !before.has(id))) redrive.redriveAnew(peer);
  log("device", "devlist_recv", {
    from: shortId(from),
    n: records.length,
    spks: peerDevices.peerDeviceSpk.get(peer)?.size ?? 0,
  });
}
