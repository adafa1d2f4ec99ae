import * as v from "valibot";
import type { AppState } from "#core/hall.ts";
import { planAsItStands } from "#features/calls/vidovars/vidovars.ts";
import type { AudiencePart } from "#features/flashes/audience-parts.ts";
import { SoundChoice } from "#features/notifications/sound-choice.ts";
import { type ToldMembership, toldMembership } from "#features/orgs/records/told.ts";
import {
  type Block,
  block,
  blockedWholly,
  readBlock,
  weightOfBlock,
  withEarlier,
} from "#features/people/contacts/blocks.ts";
import { findableAt } from "#features/people/discovery/findable-numbers.ts";
import { longestStatus, validateHandle } from "#features/people/handles/handle-rules.ts";
import { ownPicture } from "#features/people/pictures/own-picture.ts";
import { handedOut } from "#features/security/recovery/pieces.ts";
import { sentVoiceRequest } from "#features/zidure/requests/asking/sent-request.ts";
import type { Json } from "#platform/platform.ts";
import { type Conversation, syncKeyOf } from "#records/conversation.ts";
import type { DecisionKind } from "#records/decision.ts";
import type { Json as ControlBody } from "#records/message.ts";

/** How a kind of decision travels between the user's devices. Null stands for one that was taken back. */
interface Row<Value> {
  /** Reads what another device says. */
  readonly form: v.GenericSchema<unknown, Value>;
  /** What holds here and was chosen, by subject: for a new device, also what is older than the book. */
  readonly here: (app: AppState) => ReadonlyMap<string, Value> | Promise<ReadonlyMap<string, Value>>;
  /**
   * Makes it hold here, where it was decided at `at`. It tells no peer, and is no decision of this device. What is about a chat that
   * isn't here does nothing.
   */
  readonly take: (app: AppState, subject: string, value: Value | null, at: number) => unknown;
  /** What travels in place of the value, for a file that is uploaded. Nothing when it isn't here. */
  readonly pack?: (app: AppState, value: Value) => Promise<Value | undefined>;
  /** The control by which all decisions of this kind travel together instead. */
  readonly control?: (app: AppState) => ControlBody;
  /** Another device has told people what it had decided, though this one had decided otherwise since. */
  readonly cameLate?: (app: AppState, late: Value | null, subject: string) => void;
  /** It hangs on keys that the account has left, and holds against nothing that doesn't, however late it was decided. */
  readonly isLeft?: (app: AppState, value: Value | null) => boolean;
  /** Its subjects are chats, and what was decided holds for one that begins later too. */
  readonly byChat?: true;
  /** Goes up with each change of the form: after an update, a device asks the others for what it couldn't read before. */
  readonly edition?: number;
  /** Every form of it that devices read which run other versions, today's last. They are told all, and leave out what they can't read. */
  readonly forms?: (value: Value | null) => readonly Json[];
  /** What is entered of a later decision: its sender may know less than what was entered `since` then. */
  readonly over?: (value: Value | null, at: number, last: Value | null, since: number) => Value;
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
  /** By public profile: whom the user has asked there to talk. The same request, once answered, also says by whom. */
  asked: row({
    form: sentVoiceRequest,
    here: ({ zidure }) => zidure.sentRequests.sentRequests,
    take: ({ zidure }, voice, sent) => zidure.sentRequests.follow(voice, sent),
    weightOf: (sent) => Number(sent?.account !== undefined),
  }),
  /** Who gets the user's Flashes and sees their picture, by its parts. */
  audience: row<AudiencePart>({
    form: v.union([v.literal(true), v.pipe(v.string(), v.maxLength(64))]),
    here: ({ flashes }) => flashes.audience.unentered,
    take: ({ flashes }) => flashes.audience.follow(),
    cameLate: tellAgain,
  }),
  /** By account. */
  block: row<Block>({
    form: block,
    here: ({ blocks }) =>
      new Map(
        [
          ...blocks.blockFlags,
          ...Array.from(blocks.blockedPeers, (one) => [one, blockedWholly] as const),
        ].map(([account, parts]) => [account, { parts, earlier: [] }]),
      ),
    take: ({ blocks }, account, told, at) => blocks.follow(account, readBlock(told), at),
    edition: 2,
    forms: (told) => {
      const { earlier, parts } = readBlock(told);
      return [parts || null, { parts, earlier }];
    },
    over: withEarlier,
    weightOf: weightOfBlock,
  }),
  /** The numbers by which the user can be found. */
  numbers: row({
    form: findableAt,
    here: async ({ discovery }) => whole(await discovery.findable.shared()),
    take: ({ discovery }, _, shared) => discovery.findable.follow(shared),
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
          const key = syncKeyOf(chat);
          const { accountId } = chat.contact;
          return key !== undefined && protection.protectOverridden.has(accountId)
            ? [[key, protection.protectedByMe.has(accountId)] as const]
            : [];
        }),
      ]),
    take: (app, key, on) =>
      key === ""
        ? app.protection.followForAll(on === true)
        : app.protection.follow(chatAt(app, key), on === true),
    cameLate: (app, _, key) => {
      const chat = chatAt(app, key);
      if (chat) app.aside("protect_fail", app.protection.tellAgain(chat));
    },
  }),
  /** What the user's invites let in, by code, with the end of each. */
  codes: row({
    form: v.pipe(v.number(), v.integer(), v.minValue(0)),
    here: ({ invites }) => invites.preAuthIssued,
    take: ({ invites }, code, end) => end !== null && invites.restore(new Map([[code, end]]), new Map()),
  }),
  /** The user's :Handle. A new device also learns one that was made up: it has no time, so it never replaces what the user has chosen. */
  handle: row({
    form: v.pipe(
      v.string(),
      v.check((handle) => validateHandle(handle) === undefined),
    ),
    here: ({ handles }) => whole(handles.myHandle),
    take: ({ handles }, _, handle) => handle && handles.takeHandle(handle),
  }),
  /** Who holds the recovery key in pieces. */
  pieces: row({
    form: handedOut,
    here: ({ recovery }) => whole(recovery.pieces.shared),
    take: ({ recovery }, _, set) => recovery.pieces.follow(set),
    cameLate: (app, late) => late && app.aside("rshare_fail", app.recovery.pieces.cameLate(late)),
    isLeft: ({ recovery }, set) => recovery.pieces.isLeft(set?.fp ?? set?.holders[0]?.fp),
  }),
  /** By the name of its file. */
  picture: row({
    form: ownPicture,
    here: ({ avatars }) => whole(avatars.own.value),
    take: ({ avatars }, _, picture) => avatars.own.follow(picture),
    cameLate: tellAgain,
    pack: ({ avatars }, picture) => avatars.own.packed(picture),
    weightOf: (picture) => picture?.name ?? "",
  }),
  /** By planned call, whoever has planned it. On a device without its card there is nothing to change. */
  planned: row({
    form: planAsItStands,
    here: () => none,
    take: ({ calls }, id, plan, at) => plan && calls.vidovArs.follow(id, plan, at),
  }),
  /** Whether the user hides from somebody, or from everybody, that they are online, or when they were: each by itself. */
  presence: row({
    form: v.literal(true),
    here: () => none,
    take: ({ presence }) => presence.sharing.follow(),
    control: ({ presence }) => presence.sharing.toldToDevices,
  }),
  status: row({
    form: v.pipe(v.string(), v.nonEmpty(), v.maxLength(longestStatus)),
    here: ({ handles }) => whole(handles.myStatus),
    take: ({ handles }, _, status) => handles.followStatus(status ?? undefined),
    cameLate: tellAgain,
  }),
  /** By chat, in seconds. The devices that are there hear of it by the same control as the peer. */
  timer: row({
    form: v.pipe(v.number(), v.integer(), v.minValue(1)),
    byChat: true,
    here: ({ conversations, disappearing }) =>
      new Map(
        conversations.all.flatMap((chat) => {
          const key = syncKeyOf(chat);
          const seconds = disappearing.chosenFor(chat.contact.id);
          return key !== undefined && seconds > 0 ? [[key, seconds] as const] : [];
        }),
      ),
    take: async (app, key, seconds, at) => {
      const chat = chatAt(app, key);
      if (chat) await app.disappearing.recall(chat, seconds ?? 0, at);
    },
    weightOf: (seconds) => (seconds === null ? Number.NEGATIVE_INFINITY : -seconds),
  }),
  /** Of a work account: what its organisation asks of it, told by the device that has joined. */
  work: row<ToldMembership>({
    form: toldMembership as v.GenericSchema<unknown, ToldMembership>,
    here: ({ orgs }) => whole(orgs.membership && orgs.shared),
    take: ({ orgs }, _, told) => orgs.follow(told),
  }),

  /** What callers hear. */
  tune: row({
    form: v.pipe(v.string(), v.check(SoundChoice.isPack)),
    here: ({ calls }) => whole(calls.preferences.myCallerTune),
    take: ({ calls }, _, tune) => calls.preferences.followCallerTune(tune ?? undefined),
    cameLate: tellAgain,
  }),
  /** By group: private Varos that no group may bring back. */
  unfollowed: row({
    form: v.literal(true),
    here: ({ zidure }) => new Map(Array.from(zidure.privateVaros.optOut, (id) => [id, true] as const)),
    take: ({ zidure }, id, out) => zidure.privateVaros.optOut.put(id, out === true),
  }),
  /** By the public key of whoever is blocked there, with the name that they had. */
  voiceBlock: row({
    form: v.string(),
    here: ({ zidure }) => zidure.inbox.blockedEchoKeys,
    take: ({ zidure }, key, name) => zidure.inbox.followBlock(key, name),
  }),
};

const none: ReadonlyMap<string, never> = new Map<string, never>();

function chatAt({ conversations }: AppState, key: string): Conversation | undefined {
  return conversations.all.find((one) => syncKeyOf(one) === key);
}

function tellAgain({ profile }: AppState): void {
  profile.tellAgain();
}

/** For what is about the account itself. */
function whole<Value>(value: Value | undefined): ReadonlyMap<string, Value> {
  return value === undefined ? none : new Map([["", value]]);
}

/** Only `Book` calls what is in a row, and only with what its form has read. */
function row<Value>(kind: Row<Value>): Row<never> {
  return kind as unknown as Row<never>;
}
