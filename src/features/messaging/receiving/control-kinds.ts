import type { AppState } from "#core/hall.ts";
import { asInteger, asObject, asText } from "#core/json.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Json } from "#records/message.ts";
import { answerRekey, answerRekeyPing } from "../sessions/session-controls.ts";
import type { Letter } from "./letter.ts";
import { applyToMessage, messageControls } from "./message-controls.ts";

/** What a peer has told beside messages. */
export interface ReceivedControl {
  readonly from: string;
  /** The chat with the peer. */
  readonly conversation: Conversation;
  readonly fields: Json;
  readonly relayAt: number | undefined;
}

type Applied = (app: AppState, control: ReceivedControl) => unknown;

/**
 * What people with whom there is a chat may tell, by the operation's name. Whoever waits for somebody else does that
 * beside it: the peer's next letter waits here.
 */
const controlKinds: ReadonlyMap<string, Applied> = new Map<string, Applied>([
  ["keeporig", (app, { from, fields }) => app.originals.notePeerKeeps(from, fields.on === true)],
  ["protect", noteProtection],
  ["pfp_view", notePictureView],
  ["profile_req", (app, { from }) => app.aside("profile_fail", app.profile.answerProfileRequest(from))],
  ["sshot", noteScreenshot],
  ["disappear", followTimer],
  ["devlist", (app, { from, fields }) => app.devices.applyDevlist(from, from, fields)],
  ["npk", notePreviewKey],
  ["typing", (app, { conversation, fields }) => app.typing.showTyping(conversation, fields.on === true)],
  ["rcpt", noteReceipts],
]);

/** The user's own devices tell these as well, though there is no chat with them. */
const sessionControls: ReadonlyMap<string, typeof answerRekey> = new Map([
  ["rekey", answerRekey],
  ["rekey_ping", answerRekeyPing],
]);

export async function takeControl(app: AppState, { body, from, relayAt }: Letter): Promise<void> {
  const { controls, conversations, log, relayAccountId, sealing } = app;
  const fields = asObject(body.ctl);
  const operation = asText(fields?.op);
  if (!fields || !operation) return;
  // Anybody may say how to write to them.
  if (operation === "sealed") return sealing.learnSealedCtl(from, fields);

  const conversation = conversations.byAccount(from);
  const onSession = sessionControls.get(operation);
  if (onSession && (conversation || from === relayAccountId)) return onSession(app, { from, fields });
  if (!conversation) {
    if (operation === "unsend") controls.noteDeletedAhead(from, asText(fields.target));
    return;
  }
  const control = { from, conversation, fields, relayAt };
  const apply = controlKinds.get(operation);
  const onMessage = messageControls.get(operation);
  if (apply) await apply(app, control);
  else if (onMessage) await applyToMessage(app, operation, onMessage, control);
  else log("msg", "ctl_db_miss", { op: operation });
}

async function noteProtection(app: AppState, { from, fields }: ReceivedControl): Promise<void> {
  const on = fields.on === true;
  await app.protection.protectedByPeer.put(from, on);
  app.log("trust", on ? "peer_protect_on" : "peer_protect_off", { from: shortId(from) });
  app.changed();
}

async function notePictureView(app: AppState, { from }: ReceivedControl): Promise<void> {
  await app.controls.notePictureView(from);
  app.log("profile", "pfp_viewed_by", { from: shortId(from) });
  app.changed();
}

function noteScreenshot(app: AppState, { from }: ReceivedControl): void {
  app.controls.screenshotAlert = from;
  app.log("trust", "peer_screenshot", { from: shortId(from) });
  app.changed();
}

async function followTimer(app: AppState, { conversation, fields }: ReceivedControl): Promise<void> {
  const sec = asInteger(fields.sec) ?? 0;
  await app.disappearing.followDisappearing(
    conversation,
    app.contacts.contactDisplay(conversation.contact),
    sec,
  );
  app.log("msg", "disappear_recv", { sec });
}

async function notePreviewKey(app: AppState, { from, fields }: ReceivedControl): Promise<void> {
  if (typeof fields.k !== "string" || !(await app.controls.notePreviewKey(from, fields.k))) return;
  app.log("push", "npk_recv", { from: shortId(from) });
}

async function noteReceipts(app: AppState, { from, fields }: ReceivedControl): Promise<void> {
  const { ids, kind } = fields;
  if (typeof kind !== "string" || !Array.isArray(ids)) return;
  const wires = ids.filter((id): id is string => typeof id === "string" && id !== "");
  await app.receipts.handleReceipts(from, wires, kind === "read" ? "read" : "delivered");
  app.log("msg", "rcpt_in", { kind, n: wires.length });
}
