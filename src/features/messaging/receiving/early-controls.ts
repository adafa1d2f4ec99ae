import type { AppState } from "#core/hall.ts";
import { asObject, readJsonObject } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import type { EarlyArrival } from "#records/early-arrival.ts";
import { byUser, type Json } from "#records/message.ts";
import type { ReceivedControl, Way } from "./control.ts";
import { applyControl } from "./control-kinds.ts";

/**
 * Applies what was told in a chat of two, by the peer or by another device of the user. What is about a message that isn't here yet,
 * such as an edit that has overtaken its text, waits for it, as in groups.
 */
export async function applyInPair(
  app: AppState,
  told: ReceivedControl<unknown>,
  way: Way = {},
): Promise<void> {
  const lack = await applyControl(app, told, way);
  if (lack?.lacks !== "message") return;
  const { fields, from: sender, relayAt } = told;
  // Nobody but an attacker nests lists so deeply that they can be read and not written.
  const text = orNone(() => JSON.stringify({ ctl: fields, own: way.isOwnCopy }));
  if (text === undefined) return;
  await app.groups.earlyArrivals.keep({ lacks: "text", group: "", sender, tag: lack.wire, relayAt }, text);
  // The user's own devices and the peer are heard side by side, so it may have come just now.
  await applyEarly(app, sender, lack.wire);
}

/** Applies what has waited for a message that has now come. `peer` is whom the chat is with. */
export function applyEarly(app: AppState, peer: string, wire: unknown): Promise<void> {
  return applyKept(app, ({ sender, tag }) => sender === peer && tag === wire);
}

/** Applies what this device was told since of messages that an import has brought: they come as they were when they were packed. */
export async function applyEarlyToImported(app: AppState): Promise<void> {
  await takeBackAgain(app);
  await applyKept(app, () => true);
  app.groups.letters.resume();
}

async function takeBackAgain(app: AppState): Promise<void> {
  const { conversations, groups, messageStore, relayAccountId = "" } = app;
  for (const { author, chat, wire } of await messageStore.broughtAgain()) {
    const conversation = conversations.byId(chat);
    if (!conversation) continue;
    const { contact, group } = conversation;
    const isOwnCopy = author === byUser;
    const takeBack = (from: string, way: Way) =>
      applyControl(app, { from, fields: { op: "unsend", target: wire }, relayAt: undefined }, way);
    if (!group) await takeBack(contact.accountId ?? "", { isOwnCopy });
    else
      await groups.inTurn(group.id, () =>
        takeBack(author || relayAccountId, { isOwnCopy, inGroup: { conversation, group } }),
      );
  }
}

async function applyKept(app: AppState, isMeant: (arrival: EarlyArrival) => boolean): Promise<void> {
  const { earlyArrivals } = app.groups;
  for (const arrival of earlyArrivals.where((one) => one.lacks === "text" && isMeant(one))) {
    const { sender: peer } = arrival;
    const kept: Json = readJsonObject((await earlyArrivals.textOf(arrival)) ?? "") ?? {};
    const told = { from: peer, fields: asObject(kept.ctl), relayAt: arrival.relayAt };
    const lack = await applyControl(app, told, { isOwnCopy: kept.own === true });
    if (!lack) await earlyArrivals.drop([arrival]);
  }
}
