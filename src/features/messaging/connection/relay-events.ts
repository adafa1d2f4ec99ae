/*
 * Hands what the relay reports outside of envelopes to the part of the app that owns it, one case
 * for each type of event. Changes of the link go to `connection`, and typing and receipts first
 * get their sender's name normalised by `withSender`. A hold first cuts the link and then goes by
 * its reason: some reasons are settled by one step, while the graver ones also end the call and
 * check for a loss.
 */
import type { AppState } from "#core/hall.ts";
import { asObject, asText, readTime } from "#core/json.ts";
import type { RelayEvent } from "#net/channel/relay-event.ts";
import type { Json } from "#records/message.ts";
import { readAccountName } from "#records/wire-names.ts";

/** What the relay tells beside envelopes. */
export async function takeRelayEvent(app: AppState, event: RelayEvent): Promise<void> {
  const { accountPin, devices, connection, log, program } = app;
  switch (event.type) {
    case "joined":
      return connection.noteJoined();
    case "error":
      log("relay", "channel_error", { msg: event.error });
      return connection.noteFailure(event.error);
    case "closed":
      log("relay", "channel_closed");
      return connection.noteFailure();
    case "reconnecting":
      return log("relay", "channel_reconnecting", { ...event.data });
    case "upgradeRequired":
      connection.noteUpgradeRequired();
      return log("relay", "upgrade_required", { build: program.build.number });
    case "appExpired":
      connection.noteUpgradeRequired(event.data.until);
      return log("relay", "app_expired", { build: program.build.number, until: event.data.until });
    case "held":
      // The link is cut before the reason is looked at, so this holds for unknown reasons too.
      connection.disconnect();
      return takeHold(app, event.data);
    case "presence":
      return app.presence.handlePresence(event.data);
    case "typing":
      return showTyping(app, withSender(event.data));
    case "receipt":
      return takeReceipt(app, withSender(event.data));
    case "verifyCode":
      return app.help.codes.onVerifyCode(event.data);
    case "ringDone":
      return app.calls.answering.declinedElsewhere(asText(event.data.cid) ?? "");
    case "lostFlag":
      return app.lost.onLostFlag(event.data);
    case "securityNotice":
      // One after the other: the devices are read again only once the account control is up to
      // date.
      await accountPin.refreshAccountControl("live");
      await devices.refreshDevices();
  }
}

/** The relay has turned this device away, and says what has to be settled first. */
async function takeHold(app: AppState, { reason, request, erase_at }: Json): Promise<void> {
  const { accountPin, devices, connection, log, lost, onboarding } = app;
  switch (reason) {
    case "region_unavailable":
      onboarding.regionUnavailable = true;
      return log("relay", "region_unavailable", { at: "join" });
    case "verify_number":
      return app.discovery.verify.noteRefused();
    case "device_auth_required":
      log("device", "join_unproven");
      return connection.proveDevice();
    case "device_removed":
    case "in_use_elsewhere":
      return connection.noteTurnedAway(reason);
    case "awaiting_approval":
      devices.awaitApproval(asObject(request) ?? {});
      log("security", "awaiting_approval");
      return connection.checkApproval();
    case "device_blocked":
      // Leaves the switch by `break`, unlike the cases above, so that the steps below it run as
      // well.
      devices.noteBlocked();
      log("security", "device_blocked");
      break;
    default:
      // Any reason without a case of its own, even a missing one, is held as a possible loss.
      lost.hold(readTime(erase_at));
      log("security", "lost_pending");
  }
  // Not waited for, so a call that is slow to end can't delay the check for a loss.
  app.aside("call_end_fail", app.calls.leave());
  await lost.checkLostQuietly("held");
  // The app may have ended during the check above, and then nothing more is to be fetched.
  if (!app.ended.aborted) await accountPin.refreshAccountControl("held");
}

/** With its sender's name in the one spelling. */
function withSender(told: Json): Json {
  // `from` stands after the spread, so that the normalised name replaces the one that was sent.
  return { ...told, from: readAccountName(told.from) };
}

function showTyping(app: AppState, { from, state }: Json): void {
  // A sender without a conversation here is ignored, and none is begun for them.
  const conversation = app.conversations.byAccount(asText(from) ?? "");
  if (!conversation) return;
  // Anything but "start" ends the typing, a missing state too.
  conversation.typing = state === "start";
  app.changed(conversation);
}

/** Takes a receipt that came openly. From somebody who can seal, it counts only inside an envelope, where nobody else could write it. */
async function takeReceipt({ log, receipts, sealing }: AppState, receipt: Json): Promise<void> {
  if (sealing.sealedPeer(asText(receipt.from))) log("msg", "receipt_live_ignored");
  else await receipts.handleReceipt(receipt);
}
