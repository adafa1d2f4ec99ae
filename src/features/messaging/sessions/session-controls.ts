import type { AppState } from "#core/hall.ts";
import { shortId } from "#platform/log-text.ts";
import { isDeviceName } from "#records/wire-names.ts";
import { bringUpToDate } from "../peers/devices/bring-up-to-date.ts";
import type { ReceivedControl } from "../receiving/control.ts";
import { sessionAddress } from "./session-address.ts";

type SessionControl = Pick<ReceivedControl, "from" | "fields">;

/** So young, a session that answers the peer is the new beginning that the peer asks for. */
const justMade = 20_000;

/** A device of the peer can't open what this one sends. */
export function answerRekey(app: AppState, { from, fields }: SessionControl): void {
  const { devices, log, sessions } = app;
  const { dev, sdev } = fields;
  const isForAnother = typeof sdev === "string" && sdev !== devices.deviceId;
  if (!isDeviceName(dev) || isForAnother) return;
  const address = sessionAddress(from, dev);
  const age = sessions.ageOf(address);
  const isAnswered = sessions.liveSessions.get(address)?.originEk !== undefined && age < justMade;
  log("device", isAnswered ? "rekey_answered" : "rekey_recv", { from: shortId(from) });
  app.aside("rekey_fail", sessions.repairFor(from, beginAnew));

  async function beginAnew(): Promise<void> {
    if (!isAnswered && fields.nope) await app.peerDevices.ensurePeerDeviceBundles(from).catch(() => {});
    if (!isAnswered) await sessions.reinitDevice(from, dev as string);
    await bringUpToDate(app, from, dev, fields.since);
  }
}

/** The peer has begun a new session, since it missed something of the old one. */
export function answerRekeyPing(app: AppState, { from, fields }: SessionControl): void {
  app.log("device", "rekey_ping_recv", { from: shortId(from) });
  app.aside("rekey_fail", bringUpToDate(app, from, fields.dev, fields.since));
  if (fields.nope) app.aside("device_bundle_fail", app.peerDevices.ensurePeerDeviceBundles(from));
}
