import * as v from "valibot";
import type { AppState } from "#core/hall.ts";
import { type ToldMembership, toldMembership, toldOf } from "#features/orgs/records/told.ts";
import { blockedWholly, everyPart } from "#features/people/contacts/blocks.ts";
import type { Json } from "#platform/platform.ts";
import { syncKeyOf } from "#records/conversation.ts";
import type { DecisionKind } from "#records/decision.ts";

/** How a kind of decision travels between the user's devices. Null stands for one that was taken back. */
interface Row<Value extends Json> {
  /** Reads what another device says. */
  readonly form: v.GenericSchema<unknown, Value>;
  /** What holds here and was chosen, by subject: for a new device, also what is older than the book. */
  readonly here: (app: AppState) => ReadonlyMap<string, Value>;
  /**
   * Makes it hold here, where it was decided at `at`. It tells no peer, and is no decision of this device. What is about a chat that
   * isn't here does nothing.
   */
  readonly take: (app: AppState, subject: string, value: Value | null, at: number) => unknown;
  /** Its subjects are chats, and what was decided holds for one that begins later too. */
  readonly byChat?: true;
  /** Of two decisions of one moment, the one with the larger weight holds. It is the text of the value unless a kind says otherwise. */
  readonly weightOf?: (value: Value | null) => number | string;
}

export const decisionKinds: Readonly<Record<DecisionKind, Row<never>>> = {
  /** By account: whose first words need no answer any more. */
  answered: row({
    form: v.literal(true),
    here: ({ contacts, conversations, requests }) =>
      new Map(
        conversations.all.flatMap((chat) => {
          const { accountId = "" } = chat.contact;
          return contacts.isPickable(chat) && !requests.isRequest(accountId)
            ? [[accountId, true] as const]
            : [];
        }),
      ),
    take: ({ conversations, requests }, account) => {
      const chat = conversations.byAccount(account);
      if (chat) requests.letIn(chat);
    },
  }),
  /** By account: the parts that are turned away, or all of it. */
  block: row({
    form: v.union([
      v.literal(blockedWholly),
      v.pipe(v.number(), v.integer(), v.minValue(1), v.maxValue(everyPart)),
    ]),
    here: ({ blocks }) =>
      new Map<string, number | typeof blockedWholly>([
        ...blocks.blockFlags,
        ...Array.from(blocks.blockedPeers, (account) => [account, blockedWholly] as const),
      ]),
    take: ({ blocks }, account, parts) => blocks.follow(account, parts ?? 0),
  }),
  /** By account: whose messages stay as they were read. The devices that are there hear of it by the same control as the peer. */
  originals: row({
    form: v.literal(true),
    here: ({ originals }) =>
      new Map(Array.from(originals.keepOriginals, (account) => [account, true] as const)),
    take: ({ originals }, account, on) => originals.putKeepOriginals(account, on === true),
  }),
  /** By chat for which the user has chosen: whether the other side is asked for no screenshots. Without one, for all others. */
  protect: row<boolean>({
    form: v.boolean(),
    byChat: true,
    here: ({ conversations, protection, settings }) =>
      new Map([
        ...(settings.protectDefault ? [["", true] as const] : []),
        ...conversations.all.flatMap((chat) => {
          const [key, { accountId }] = [syncKeyOf(chat), chat.contact];
          return key !== undefined && protection.protectOverridden.has(accountId)
            ? [[key, protection.protectedByMe.has(accountId)] as const]
            : [];
        }),
      ]),
    take: ({ conversations, protection }, key, on) =>
      key === ""
        ? protection.followForAll(on === true)
        : protection.follow(
            conversations.all.find((one) => syncKeyOf(one) === key),
            on === true,
          ),
  }),
  /** By chat, in seconds. The devices that are there hear of it by the same control as the peer. */
  timer: row({
    form: v.pipe(v.number(), v.integer(), v.minValue(1)),
    byChat: true,
    here: ({ conversations, disappearing }) =>
      new Map(
        conversations.all.flatMap((chat) => {
          const [key, seconds] = [syncKeyOf(chat), disappearing.chosenFor(chat.contact.id)];
          return key !== undefined && seconds > 0 ? [[key, seconds] as const] : [];
        }),
      ),
    take: async ({ conversations, disappearing }, key, seconds, at) => {
      const chat = conversations.all.find((one) => syncKeyOf(one) === key);
      if (chat) await disappearing.recall(chat, seconds ?? 0, at);
    },
    weightOf: (seconds) => (seconds === null ? Number.NEGATIVE_INFINITY : -seconds),
  }),
  /** Of a work account: what its organisation asks of it, told by the device that has joined. */
  work: row<ToldMembership & Json>({
    form: toldMembership as v.GenericSchema<unknown, ToldMembership & Json>,
    here: ({ orgs: { membership } }) => {
      const told = membership && toldOf(membership);
      return new Map(told ? [["", told as ToldMembership & Json]] : []);
    },
    take: ({ orgs }, _, told) => orgs.follow(told),
  }),
};

/** Only `Book` calls what is in a row, and only with what its form has read. */
function row<Value extends Json>(kind: Row<Value>): Row<never> {
  return kind as unknown as Row<never>;
}
