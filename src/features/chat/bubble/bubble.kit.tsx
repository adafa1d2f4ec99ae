/*
 * Stages sample chats and cards so that the looks of a bubble can be seen side by side. Short
 * tuples describe the messages; `Chat` has `staged` turn them into a conversation, groups that
 * into rows and draws real bubbles with callbacks that do nothing. The staging also writes to the
 * shared application state, where refused messages and the names of senders are kept. The file and
 * link cards are drawn directly, with their states given by hand.
 */
import { useMemo } from "react";
import type { AppState } from "#core/hall.ts";
import { newConversation } from "#records/conversation.ts";
import { newGroup } from "#records/group.ts";
import { MediaAlbum, rowKey } from "#records/media/media-album.ts";
import { admitPicture } from "#records/media/picture.ts";
import { type Message, mediaKinds, messageStatuses, newMessage } from "#records/message.ts";
import { retentionWindow } from "#records/relay-retention.ts";
import { useAppState } from "#ui/app-scope.tsx";
import kit from "#ui/kit/kit.module.css";
import { paintedPicture } from "#ui/kit/sealed-pictures.tsx";
import { BubbleScope } from "#ui/theme/themed.tsx";
import { useRead } from "#ui/use-read.ts";
import { LinkCard } from "../link-card.tsx";
import styles from "./bubble.kit.module.css";
import { Bubble } from "./bubble.tsx";
import { FlaggedTextCard } from "./flagged-text-card.tsx";
import { FileCard, PendingOrGone } from "./media/file-card.tsx";

/**
 * `more` holds the fields in which a sample differs from a plain message.
 */
type Line = [mine: boolean, text: string, more?: Partial<Message>];

const nothing = () => {};
const page = {
  url: "https://tides.example/north",
  host: "tides.example",
  title: "Tides of the north coast",
  description: "High and low water for the next seven days, with the times of sunrise and sunset.",
};
/**
 * `as const` keeps `mediaKind` the literal "file"; as a plain string it wouldn't fit a `Message`
 * when spread into one.
 */
const file = { mediaKind: "file", mediaName: "Packing list.pdf", mediaSize: 1_260_000 } as const;

export function Bubbles() {
  const now = useAppState().clock.now();
  // The picture is painted asynchronously, so the link card that uses it must also do without one.
  const { value: image } = useRead(async () => admitPicture(await paintedPicture(), "card"), []);
  // Replies name their original by its position, counted from 0: "2" is the line about the ferry
  // and "4" the one about low water. A line put in above them shifts these numbers. The ids
  // "highlighted" and "hit" are what `Chat` looks for to set the flags of the same meaning.
  const texts: Line[] = [
    [false, "Disappearing messages: 1 day", { system: true }],
    [false, "Are we still on for Saturday?", { ts: now - 2 * 86_400_000 }],
    [
      true,
      "Yes! The ferry leaves at nine, so let’s meet at the harbour a little before.",
      { reaction: "👍" },
    ],
    [false, "Lovely", { edited: true, replyToText: "Yes! The ferry leaves at nine", replyToWire: "2" }],
    [true, `Low water is at noon (${page.url}).`, { linkPreview: { ...page, image } }],
    [false, "www.tides.example", { linkPreview: page, forwardHops: 1 }],
    [false, "That one", { replyToText: "Low water is at noon", replyToWire: "4", id: "highlighted" }],
    [true, "Bring boots", { id: "hit" }],
    [false, "نلتقي في الميناء قبل التاسعة بقليل، ولا تنسَ أن تحضر معك الحذاء الطويل."],
    [false, "Bea has a new recovery key. Messages go on as before.", { system: true }],
  ];
  // Of the view-once samples, only the own unviewed one shows its text. The received unviewed one
  // offers to be opened, and the two viewed ones say that they were opened. "Never fetched" is
  // exactly as old as the retention window.
  const states: Line[] = [
    ...messageStatuses.map((status): Line => [true, `This is ${status}`, { status }]),
    [true, "Never fetched", { status: "sent", ts: now - retentionWindow }],
    [true, "Never left", { status: "sending", wireId: "stuck" }],
    [true, "", { deleted: true }],
    [false, "", { deleted: true }],
    [true, "The door code is 4711", { viewOnce: true }],
    [true, "", { viewOnce: true, viewed: true }],
    [false, "A secret", { viewOnce: true }],
    [false, "", { viewOnce: true, viewed: true, reaction: "😮" }],
  ];
  // Two replies point to no line of this chat: "story:1" and "pfp-reply" are not positions. The
  // last two pictures share an `albumId` and count 0 and 1 of 2, which marks them as one album.
  const inGroup: Line[] = [
    [false, "::sailors, who has the map? :Ben?", { senderId: "anna-account" }],
    [true, "I gave it to :anna", { replyToText: "Vazad", replyToWire: "story:1" }],
    [false, "Ten knots!", { senderId: "f3a9c07e21", forwardHops: 5 }],
    [false, "", { senderId: "ben-account", deleted: true }],
    [false, "The harbour at dawn", { mediaKind: "image", senderId: "ben-account" }],
    [true, "Beautiful", { replyToText: "The harbour at dawn", replyToWire: "4" }],
    [false, "New picture?", { replyToText: "Profile photo", replyToWire: "pfp-reply" }],
    [true, "All we need", { ...file, mediaPath: "here" }],
    ...[0, 1].map((albumIdx): Line => [true, "", { mediaKind: "image", albumId: "a", albumIdx, albumN: 2 }]),
  ];
  // All kinds but the first, on alternating sides, starting with the user's own. They have no text
  // and no media fields, so each body has to cope with its kind alone. A kind appended to
  // `mediaKinds` appears here by itself.
  const kinds = mediaKinds.slice(1).map((mediaKind, at): Line => [at % 2 === 0, "", { mediaKind }]);
  return (
    <div className={styles.chats}>
      <Chat lines={texts} />
      <Chat lines={states} />
      <Chat lines={inGroup} id="g:sailors" />
      <Chat lines={[[true, "Ask about the tent", { filedFromLabel: ":anna" }], ...kinds]} id="f:trip" />
    </div>
  );
}

/**
 * `onLongPress` is left undefined so that a long press opens the menu, as in a chat that isn't
 * selecting.
 */
function Chat({ lines, id = "bea" }: { lines: Line[]; id?: string }) {
  const app = useAppState();
  // Rendering this chat again keeps its conversation, along with what was changed in it. New
  // `lines` stage it afresh, and `Bubbles` makes new arrays at each render.
  const conversation = useMemo(() => staged(app, id, lines), [app, id, lines]);
  return (
    <div className={styles.chat}>
      {MediaAlbum.rows(conversation.messages).map((row) => (
        <Bubble
          key={rowKey(row)}
          conversation={conversation}
          message={row.message}
          album={row.album}
          albumCount={row.albumCount}
          albumGone={row.albumGone}
          highlighted={row.message.id === "highlighted"}
          searchHit={row.message.id === "hit"}
          selecting={false}
          onReply={nothing}
          onJumpTo={nothing}
          onLongPress={undefined}
        />
      ))}
    </div>
  );
}

function staged({ clock, outbox, rows }: AppState, id: string, lines: Line[]) {
  // The position in the list is passed as the id, which is what the `replyToWire` numbers above
  // rely on.
  const messages = lines.map(([mine, text, more], at) => newMessage(`${at}`, mine, text, clock.now(), more));
  // That a message was refused is kept in the outbox, not in its status. "Never left" is the
  // sample that sets both a wire id and "sending" for this.
  for (const { status, wireId } of messages)
    if (wireId && status === "sending") outbox.notSent.refuse(wireId);
  // "anna-account" becomes known as "anna". The sender "f3a9c07e21" gets no handle here, so the
  // group also has somebody without a name.
  for (const name of ["anna", "ben"]) rows.peerHandles.set(`${name}-account`, name);
  const members = ["anna-account", "ben-account"];
  // Only an id that starts with "g:" gets a group: "g:sailors" does, while "bea" and "f:trip"
  // don't.
  const group = id.startsWith("g:") ? newGroup(id, "Sailors", members, [], 1, "") : undefined;
  return newConversation({ id, nickname: "", handle: "", online: false }, 0, messages, { group });
}

/**
 * Shows states that would otherwise need a transfer under way or a file that is gone. The scope
 * colours the cards as in a received bubble, while the link cards stand outside it. One of those
 * has only its address, as before a preview exists.
 */
export function CardsInBubbles() {
  const message = newMessage("file", false, "", 0, file);
  return (
    <div className={kit.columns}>
      <BubbleScope side="received">
        <div className={styles.fill}>
          <FileCard message={message} state="coming" progress={0.42} />
          <FileCard message={message} state="held" onTap={nothing} />
          <FileCard message={message} state="gone" onTap={nothing} />
        </div>
        <div className={styles.fill}>
          <FlaggedTextCard onView={nothing} onMute={nothing} />
          <div className={kit.row}>
            {(["held", "gone", "coming"] as const).map((state) => (
              <PendingOrGone key={state} state={state} size={file.mediaSize} onFetch={nothing} />
            ))}
          </div>
        </div>
      </BubbleScope>
      <div>
        <LinkCard compact preview={undefined} url={page.url} onClose={nothing} />
        <LinkCard compact preview={page} onClose={nothing} />
      </div>
    </div>
  );
}
