/*
 * Turns what accounts tell beside messages into calls on the program's other parts. `applyControl`
 * reads the name under "op", finds its row in the table and hands the fields over; the row checks
 * them against its schema and then picks one handler by who told it and by which way. The four
 * wrappers near the end build handler sets for audiences that many rows share, so a row with no
 * handler for a teller silently ignores it. Only a `Lack` goes back to the caller, as a sign to
 * try again, and bad or unknown controls are logged and dropped.
 */
import * as v from "valibot";
import type { AppState } from "#core/hall.ts";
import { asObject } from "#core/json.ts";
import { shareFields } from "#features/security/recovery/recovery-share.ts";
import { shortId } from "#platform/log-text.ts";
import { isAdmin, normalizeHandle } from "#records/group.ts";
import { isDeviceName, mostDevices, mostToldOffline } from "#records/wire-names.ts";
import { flag, listOf, maybe, seconds, time, upTo, wireId } from "../kinds/wire-fields.ts";
import { answerRekey, answerRekeyPing } from "../sessions/session-controls.ts";
import { bookLetter } from "./book-letter.ts";
import { burnt } from "./burnt.ts";
import {
  type ControlKind,
  control,
  type Handlers,
  type Lack,
  type ReceivedControl,
  timeOf,
  type Way,
} from "./control.ts";
import { groupRead } from "./group-read.ts";
import { fitsReaction, messageControls } from "./message-controls.ts";
import { withdrawn } from "./withdrawn.ts";
import { zidureLetter } from "./zidure-letter.ts";

/**
 * For controls that say all by their name. Whatever else was sent, "op" included, is stripped
 * before the handler sees it.
 */
const nothing = v.object({});
const switched = v.object({ on: flag });

const deviceName = v.custom<string>(isDeviceName);

/** A key or a signature of a curve, in base64. Whoever takes one checks what it is. */
const key = upTo(128);
const kemKey = upTo(8192);

/**
 * Only shape and size are checked here, so the signatures still have to be verified by whoever
 * uses the list.
 */
const signedList = v.object({ msg: upTo(32_768), sig_ed: key, sig_pq: maybe(upTo(8192)) });

const sealInfo = v.object({
  ik: maybe(key),
  ek: kemKey,
  caps: maybe(listOf(upTo(64), 64)),
  dev: maybe(deviceName),
  older: maybe(listOf(key, 16)),
  ask: maybe(flag),
  dl: maybe(signedList),
});

/**
 * Plain entries and no schema, so that they can be spread both into each listed device and into
 * the top level of `deviceSet`.
 */
const prekey = { spk: maybe(key), spk_sig: maybe(key) };
const deviceSet = v.object({
  devices: listOf(maybe(v.object({ id: deviceName, ...prekey })), mostDevices),
  sdev: maybe(deviceName),
  ...prekey,
});

const sessionFields = v.object({
  dev: maybe(deviceName),
  sdev: maybe(v.string()),
  since: maybe(v.number()),
  nope: maybe(v.string()),
});

const presenceSettings = v.object({
  p: maybe(v.record(v.string(), v.nullable(v.number()))),
  s: maybe(v.boolean()),
  l: maybe(v.boolean()),
  at: maybe(time),
  t: maybe(v.record(v.string(), time)),
});

const filled = v.pipe(upTo(64), v.nonEmpty());
/**
 * A name under `n` that doesn't fit becomes "", but an empty `g`, `c` or `k` makes the whole
 * control malformed. The second `v.string()` does the same to a handle for which `normalizeHandle`
 * gives no string.
 */
const varoKey = v.object({
  g: filled,
  c: filled,
  k: filled,
  n: v.fallback(upTo(256), ""),
  hd: v.pipe(v.string(), v.transform(normalizeHandle), v.string()),
});

const aboutStory = v.object({ target: upTo(64) });

/** By the name under "op". */
const controlKinds: Readonly<Record<string, ControlKind>> = {
  ...messageControls,
  burnt,
  withdrawn,

  sealed: control(
    sealInfo,
    fromAnybody((app, told) => app.sealing.learnSealedCtl(told)),
  ),
  rot: control(
    nothing,
    fromPeersAndFellows(({ peerMoves }, { from }) => peerMoves.look(from, { force: true })),
  ),
  devlist: control(
    deviceSet,
    fromPeersAndFellows((app, { from, fields }) => app.devices.applyDevlist(from, from, fields)),
  ),
  rekey: control(sessionFields, fromSessionPartners(answerRekey)),
  rekey_ping: control(sessionFields, fromSessionPartners(answerRekeyPing)),

  keeporig: control(v.object({ on: flag, at: maybe(time) }), {
    ...fromAnybody((app, { from, fields }) => app.originals.notePeerKeeps(from, fields.on)),
    // In a copy, `from` is the peer who was told, so this is the user's own choice for that peer.
    // It carries a time, unlike a peer's wish above, so that it can be compared with other changes
    // of the same setting.
    ownCopy: (app, told) => app.originals.followKeepOriginals(told.from, told.fields.on, timeOf(app, told)),
  }),
  protect: control(
    switched,
    fromAnybody((app, { from, fields }) => app.protection.notePeerAsks(from, fields.on)),
  ),
  sshot: control(nothing, {
    peer: ({ protection }, { conversation }) => protection.noteScreenshot(conversation),
  }),
  disappear: control(v.object({ sec: seconds, at: maybe(time) }), {
    stranger: (app, told) => app.disappearing.noteForNextChat(told.from, told.fields.sec, timeOf(app, told)),
    async peer(app, told) {
      const { conversation, fields } = told;
      const who = app.contacts.contactDisplay(conversation.contact);
      await app.disappearing.followDisappearing(conversation, who, fields.sec, timeOf(app, told));
      app.log("msg", "disappear_recv", { sec: fields.sec });
    },
    // `control` looks up no chat for a copy, so this handler has to find it by the peer who was
    // told.
    ownCopy(app, told) {
      const { conversations, disappearing } = app;
      const conversation = conversations.byAccount(told.from);
      const made = timeOf(app, told);
      // The user may not have answered them yet, so it begins no chat.
      return conversation
        ? disappearing.followDisappearing(conversation, "You", told.fields.sec, made)
        : disappearing.noteForNextChat(told.from, told.fields.sec, made);
    },
    // A member who isn't an admin gets a `Lack` for "state" and nothing is changed, because a
    // newer group state may still make them one. The user's own copy skips that check and accepts
    // the request for the group instead.
    async member(app, told) {
      const { conversation, fields, from, group, isOwnCopy } = told;
      if (isOwnCopy) app.requests.acceptRequest(conversation);
      else if (!isAdmin(group, from)) return { lacks: "state" };
      const who = app.contacts.groupSenderLabel(from);
      await app.disappearing.followDisappearing(conversation, who, fields.sec, timeOf(app, told));
      app.log("group", "disappear_recv", { sec: fields.sec });
      return undefined;
    },
  }),
  typing: control(switched, {
    peer: (app, { conversation, fields }) => app.typing.showTyping(conversation, fields.on),
    member(app, { conversation, fields, from, isOwnCopy }) {
      if (!isOwnCopy) app.typing.showTyping(conversation, fields.on, from);
    },
  }),
  call: control(v.unknown(), {
    // The schema lets everything through, so the engine gets the fields as they came, and has to
    // check them itself.
    peer: (app, { from, fields, relayAt }) => app.calls.engine.handleCtl(from, fields, relayAt),
    // An invite lets its holder call as well as write, unless the user has blocked some of that.
    async stranger({ blocks, calls, incoming }, { from, fields, relayAt }) {
      // Nothing has checked these fields yet. If they are no object, `kind` is undefined and the
      // control is dropped two lines below.
      const { kind, pa } = asObject(fields) ?? {};
      if (blocks.isBlocked(from) || blocks.flagsFor(from)) return;
      if (kind !== "offer" || !(await incoming.invitedBy(from, pa, relayAt))) return;
      // Awaited before the engine hears of the offer, so that the chat is dealt with before the
      // call is.
      await incoming.conversationForSender(from, pa, relayAt);
      calls.engine.handleCtl(from, fields, relayAt);
    },
  }),
  gcall: control(v.unknown(), {
    member({ blocks, calls }, control) {
      // The relay's time goes along, so that the block is judged for when this was sent and not
      // just for now.
      if (!blocks.isBlocked(control.from, control.relayAt)) calls.groupRing.receive(control);
      return undefined;
    },
  }),
  echo_cascade: control(varoKey, {
    member({ zidure }, { conversation, fields, from, group, isOwnCopy }) {
      if (isOwnCopy) return undefined;
      if (!isAdmin(group, from)) return Promise.resolve({ lacks: "state" });
      // The result is thrown away, since a group handler may only give a `Lack` or undefined.
      return zidure.privateVaros.onEchoCascade(conversation, from, fields).then(() => undefined);
    },
  }),
  grp_read: groupRead,
  rcpt: control(
    v.object({ kind: v.string(), ids: listOf(maybe(wireId), 50_000) }),
    fromPeersAndFellows(async ({ log, peerDevices, receipts }, { device = "", from, fields, relayAt }) => {
      // A device that has left the account doesn't count: it may have broken, and been the only one with the message. The devices that are
      // there get it too, and tell of it themselves.
      if (device && peerDevices.devicesOf(from)?.has(device) === false) return;
      // Comes after the check above, so a device that has left isn't noted either. Without a
      // device name, or when the peer's devices aren't known, the receipt counts.
      peerDevices.noteRead(from);
      // Anything but "read" counts as "delivered", even a kind that is unknown here.
      const kind = fields.kind === "read" ? "read" : "delivered";
      // Entries that were read as undefined are left out without losing the rest: of three ids
      // with one such entry, two are handled and `n` is logged as 2.
      const wires = fields.ids.filter((id) => id !== undefined);
      await receipts.handleReceipts(from, wires, kind, relayAt);
      log("msg", "rcpt_in", { kind, n: wires.length });
    }),
  ),

  pres: control(
    v.object({
      on: flag,
      at: maybe(time),
      ls: maybe(v.boolean()),
      told: maybe(listOf(maybe(upTo(128)), mostToldOffline)),
    }),
    {
      peer: ({ presence }, { from, fields, relayAt }) => presence.onPresCtl(from, fields, relayAt),
      // The user's own account can come in as a stranger, as it may have no chat. From anybody
      // else this gives false and nothing is done.
      stranger: (app, { from, fields }) =>
        from === app.relayAccountId && app.presence.announcer.answerSibling(fields.told ?? []),
    },
  ),
  presq: control(nothing, { peer: ({ presence }, { from }) => presence.announcer.answerPresq(from) }),
  pres_sync: control(presenceSettings, {
    stranger: (app, { from, fields, relayAt }) =>
      from === app.relayAccountId && app.presence.sharing.applyPresSync(fields, relayAt),
  }),

  pfp_view: control(nothing, { peer: ({ avatars }, { from }) => avatars.notePictureView(from) }),
  profile_req: control(nothing, { peer: ({ profile }, { from }) => profile.answerProfileRequest(from) }),
  face_req: control(nothing, { peer: ({ faces }, { from }) => faces.cards.answerFaceRequest(from) }),
  npk: control(v.object({ k: key }), {
    // Logged only when `notePreviewKey` reports a truthy result.
    async peer({ log, sealing }, { device, from, fields }) {
      if (await sealing.notePreviewKey(from, fields.k, device))
        log("push", "npk_recv", { from: shortId(from) });
    },
  }),
  rshare: control(v.object({ ...shareFields.entries, set: v.optional(time, 0), again: flag }), {
    // With a chat, a share is taken whether or not `again` is set. Without one, it is taken only
    // with `again`, and `undefined` stands in for the chat.
    peer: ({ recovery }, { conversation, fields, from }) =>
      recovery.pieces.holdShare(from, conversation, fields),
    // Whoever is back by their words alone has no chats yet, and friends count on them all the same.
    stranger: ({ recovery }, { fields, from }) =>
      fields.again && recovery.pieces.holdShare(from, undefined, fields),
  }),
  rshare_ack: control(
    v.object({ i: shareFields.entries.i, set: v.optional(time, 0) }),
    fromAnybody(({ recovery }, { device, fields, from }) =>
      recovery.pieces.shareAcked({ ...fields, from, device }),
    ),
  ),
  rshare_revoke: control(
    v.object({ fp: shareFields.entries.fp, but: maybe(upTo(64)) }),
    fromAnybody(({ recovery }, { fields, from }) =>
      recovery.pieces.shareRevoked(from, fields.fp, fields.but),
    ),
  ),

  story_view: control(aboutStory, {
    peer: ({ flashes }, { conversation, fields }) =>
      flashes.responses.noteViewed(conversation.contact, fields.target),
  }),
  story_react: control(
    v.object({ ...aboutStory.entries, emoji: v.pipe(v.string(), v.nonEmpty(), v.check(fitsReaction)) }),
    {
      peer: ({ flashes }, { conversation, fields }) =>
        flashes.responses.noteReaction(conversation.contact, fields.target, fields.emoji),
    },
  ),
  story_reply: control(aboutStory, {
    peer: ({ flashes }, { conversation, fields }) =>
      flashes.responses.noteReplied(conversation.contact, fields.target),
  }),
  // Also from authors without a chat, whose Flashes are taken too.
  story_del: control(
    aboutStory,
    fromAnybody(({ flashes }, { fields, from }) => flashes.responses.handleRetracted(from, fields.target)),
  ),
  book: control(
    bookLetter,
    fromOwnDevices(({ book }, { fields, relayAt }) => book.take(fields, relayAt)),
  ),
  zidure_inbox: control(
    zidureLetter,
    fromOwnDevices(({ zidure }, { fields }) => zidure.inbox.takeTold(fields)),
  ),
  webkey: control(
    v.object({ k: v.nullish(v.string()) }),
    fromOwnDevices(({ website }, { fields }) => website.adoptSiblingWebKey(fields.k ?? undefined)),
  ),
};

/**
 * The handler with the least to go on: it gets no chat. Since `ChatControl` extends what it takes,
 * the same function also fits as `peer`.
 */
type Handler<Fields> = NonNullable<Handlers<Fields>["stranger"]>;

/**
 * Sets neither `member` nor `ownCopy`, so the same control does nothing in a group or as a copy
 * from another device.
 */
function fromAnybody<Fields>(apply: Handler<Fields>): Handlers<Fields> {
  return { peer: apply, stranger: apply };
}

/** What the user's devices tell each other of the account, and not of a chat. */
function fromOwnDevices<Fields>(apply: Handler<Fields>): Handlers<Fields> {
  // In a copy, `from` is the account that was told. It is the user's own only when the devices
  // wrote to each other, so a copy of something told to a peer is ignored.
  return { ownCopy: (app, told) => told.from === app.relayAccountId && apply(app, told) };
}

/** Members of a group need no chat with each other, and get none by it. */
function fromPeersAndFellows<Fields>(apply: Handler<Fields>): Handlers<Fields> {
  const isFellow = ({ groups, relayAccountId }: AppState, from: string) =>
    from !== relayAccountId && groups.isFellow(from);
  // A peer is heard without the group check. For a stranger, `control` discards what the handler
  // gives, so a `Lack` from here would never lead to another try.
  return { peer: apply, stranger: (app, told) => isFellow(app, told.from) && apply(app, told) };
}

/** For controls of people with whom there is a session, and of the user's own devices. */
function fromSessionPartners<Fields>(apply: Handler<Fields>): Handlers<Fields> {
  // Unlike the check in `fromPeersAndFellows`, this one lets the user's own account through.
  const isPartner = ({ groups, relayAccountId }: AppState, from: string) =>
    from === relayAccountId || groups.isFellow(from);
  return { peer: apply, stranger: (app, told) => isPartner(app, told.from) && apply(app, told) };
}

const operation = upTo(64);

/** Gives what stands under "ctl" to its row. What doesn't fit is dropped. */
export async function applyControl(
  app: AppState,
  told: ReceivedControl<unknown>,
  way: Way = {},
): Promise<Lack | undefined> {
  // Gives undefined, so the caller sees a dropped control just like one that was handled, and
  // doesn't try it again.
  const dropped = (op?: string) => void app.log("msg", "letter_malformed", { from: shortId(told.from), op });
  const fields = asObject(told.fields);
  const op = fields?.op;
  if (!fields || !v.is(operation, op)) return dropped();
  // The sender chooses `op`. Without `hasOwn`, a name such as "constructor" would find a function
  // that every object inherits, and it would be called as if it were a row.
  const kind = Object.hasOwn(controlKinds, op) ? controlKinds[op] : undefined;
  if (!kind) return void app.log("msg", "ctl_db_miss", { op });
  // For example, "typing" with `on` set goes to `member` if `way` has `inGroup`, and to `peer` if
  // it is empty and there is a chat. As a copy outside a group it does nothing, since that row has
  // no `ownCopy`.
  const outcome = await kind(app, { ...told, fields }, way);
  // A `Lack` passes through unchanged, so that the control can be applied again once the state or
  // the message is there.
  return outcome === "malformed" ? dropped(op) : outcome;
}
