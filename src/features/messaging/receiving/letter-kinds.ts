import * as v from "valibot";
import type { AppState } from "#core/hall.ts";
import { asObject } from "#core/json.ts";
import { shortId } from "#platform/log-text.ts";
import { readMessage } from "../kinds/read-message.ts";
import { cutTo, maybe, upTo } from "../kinds/wire-fields.ts";
import { applyEarly, applyInPair } from "./early-controls.ts";
import { type KeptLetter, type Letter, letterOf } from "./letter.ts";
import { receiveMessage } from "./received-message.ts";

/** A kind of letter that is no message. Its body has something under the key. */
interface LetterKind {
  readonly key: string;
  /** Taken from the user's other devices only. */
  readonly own?: true;
  /** Taken also from somebody whose messages are blocked. */
  readonly despiteBlock?: true;
  readonly take: (app: AppState, letter: Letter) => unknown;
}

/** What the relay took so many milliseconds ago has waited there for this device. */
const longestWay = 10_000;

/** The first one that fits takes a letter. Whoever has to fetch something does that beside it: others wait. */
const letterKinds: readonly LetterKind[] = [
  { key: "ss", own: true, despiteBlock: true, take: takeOwnCopy },
  {
    key: "xf",
    own: true,
    despiteBlock: true,
    take: ({ linking }, letter) => linking.signals.handleTransfer(letter),
  },
  // Blocking somebody's messages spares the groups that the user shares with them.
  {
    key: "grp",
    despiteBlock: true,
    take: ({ groups }, letter) => groups.letters.handleGroupIncoming(letter),
  },
  { key: "ctl", despiteBlock: true, take: takeControl },
  {
    key: "story",
    take: ({ flashes }, { body, from }) => flashes.responses.handleIncomingStory(from, body.story),
  },
  {
    key: "profile",
    despiteBlock: true,
    take: ({ avatars }, { body, from }) => avatars.peers.handleIncomingProfile(from, body.profile),
  },
  {
    key: "face",
    despiteBlock: true,
    take: ({ faces }, { body, from }) => faces.cards.handleIncomingFaceCard(from, body.face),
  },
  {
    key: "cbg",
    take: ({ media }, { body, from, relayAt }) =>
      media.chatPictures.handleIncomingChatPicture(from, body.cbg, { byMe: false, relayAt }),
  },
];

/** Gives a letter to whoever takes its kind. Done once it is kept there. */
export async function placeLetter(app: AppState, kept: KeptLetter): Promise<void> {
  const { blocks, connection, contacts, incoming, log, relayAccountId = "" } = app;
  const { from } = kept;
  // On another device, the user may have let them in again before they wrote this.
  if (blocks.blocksMessages(from)) await incoming.afterEarlierOf([relayAccountId], from);
  const letter = letterOf(app, kept);
  if (!letter) return log("msg", "letter_unreadable", { from: shortId(from) });
  const { body } = letter;
  if (from !== relayAccountId) {
    await contacts.recognise(from);
    // The user may have blocked them by then on another device. A text would go once this one hears of it, but a timer, an edit or a missed
    // call stays.
    const hasWaited = connection.sharedNow - (letter.relayAt ?? connection.sharedNow) > longestWay;
    if (hasWaited && Object.hasOwn(body, "ctl")) await incoming.afterEarlierOf([relayAccountId], from);
    // Or they were blocked under another account. Who they are is only known once something of theirs is open.
    if (blocks.isBlocked(from)) return log("trust", "blocked_drop", { from: shortId(from) });
    await learnFrom(app, letter);
  }

  const kind = letterKinds.find(
    ({ key, own }) => Object.hasOwn(body, key) && (!own || from === relayAccountId),
  );
  if (!kind?.despiteBlock && blocks.blocksMessages(from, letter.sentAt))
    log("trust", "msg_block_drop", { from: shortId(from) });
  else await (kind?.take ?? takeMessage)(app, letter);
}

async function takeMessage(app: AppState, letter: Letter): Promise<void> {
  const read = readMessage(letter.body);
  if (typeof read === "string") return app.log("msg", `letter_${read}`, { from: shortId(letter.from) });
  await receiveMessage(app, letter, read);
  await applyEarly(app, letter.from, letter.wireId);
}

function takeControl(app: AppState, { body, certified, device, from, relayAt }: Letter): Promise<unknown> {
  return applyInPair(app, { from, device, certified, fields: body.ctl, relayAt });
}

const aboutSender = v.object({
  v: maybe(v.pipe(v.number(), v.integer())),
  h: maybe(upTo(256)),
  st: maybe(cutTo(1024)),
  ct: maybe(cutTo(64)),
  oa: maybe(cutTo(1024)),
  rots: maybe(v.pipe(v.number(), v.integer())),
});

/** Every letter tells something about its sender, whatever its kind. */
async function learnFrom(app: AppState, { from, body, text }: Letter): Promise<void> {
  const { v: version = 1, h, st, ct, oa, rots } = v.parse(aboutSender, body);
  const { dls, dl } = body;
  if (version > 1) app.log("msg", "envelope_future", { v: version });
  app.peerKeys.verifyFranking(from, text);
  app.handles.learnHandle(from, h);
  app.handles.learnStatus(from, st);
  app.calls.preferences.learnCallerTune(from, ct);
  app.chatSettings.learnArchive(from, oa);
  app.peerMoves.notePeerEpoch(from, rots);
  if (dls !== undefined || dl !== undefined) await app.peerDevices.onPeerDlHint(from, dls, dl);
}

function takeOwnCopy(app: AppState, { body, device, relayAt }: Letter): unknown {
  const copy = asObject(body.ss);
  return copy && app.selfSync.handleSelfSync(copy, relayAt, device);
}
