/*
 * Turns the state of a sync into what the progress view shows: one line of words, and a share for
 * the bar. The words are templates with their slots, left for the language layer to translate and
 * fill, and an error outranks whatever stage the sync was in.
 */
import { bytesLabel } from "#features/backup/screens/labels.ts";
import type { Words } from "#ui/language/lang.ts";
import { deviceInSentence } from "./device-label.ts";
import type { DeviceSyncState } from "./device-sync.ts";

/** What a sync is doing, in one line. */
export function syncLine(state: DeviceSyncState): Words {
  const { code, error, isPeerTooOld, label, newHere, newThere, stage } = state;
  // Goes out as it is, since the template below would make it "Stopped: Stopped."
  if (error === "Stopped.") return error;
  if (error !== undefined) return ["Stopped: {0}", [error]];
  switch (stage) {
    case "waiting":
      return code
        ? "Scan this code on your other device"
        : ["Waiting for {0} to accept…", deviceInSentence(label)];
    case "connecting":
      return "Connecting the two devices…";
    case "exchanging":
      return "Comparing what each device holds…";
    case "sealing":
      return "Sealing what the other device is missing…";
    case "sending":
    case "receiving":
      return moved(state);
    case "importing":
      return "Bringing the new messages in…";
    case "done":
      // Comes before the check for nothing new, so the advice to update is given even when newHere
      // is 0.
      if (isPeerTooOld)
        return [
          "Done — {0} new messages here. Your other device got none, since it runs an older Velmura: update it, then sync again.",
          newHere,
        ];
      if (newHere + newThere === 0) return "Done — both devices already had everything.";
      return ["Done — {0} new messages here, {1} on {2}.", newHere, newThere, deviceInSentence(label)];
  }
}

function moved({ received, receiveTotal, sent, sendTotal }: DeviceSyncState): Words {
  const out = bytesLabel(sent);
  const back = bytesLabel(received);
  // The totals decide, not what has moved so far: with sendTotal 900 and receiveTotal 0, only the
  // sent half is named.
  if (sendTotal > 0 && receiveTotal > 0) return ["Sent {0} · received {1}", out, back];
  if (sendTotal > 0) return ["Sent {0}", out];
  return receiveTotal > 0 ? ["received {0}", back] : "Exchanging…";
}

/** From 0 to 1; nothing where nobody can tell. */
export function doneShare({
  received,
  receiveTotal,
  sent,
  sendTotal,
  stage,
}: DeviceSyncState): number | undefined {
  const total = sendTotal + receiveTotal;
  const isMoving = stage === "sending" || stage === "receiving";
  // Both directions share one bar: 30 of 100 sent and 20 of 300 received give 50 / 400 = 0.125.
  return isMoving && total > 0 ? (sent + received) / total : undefined;
}
