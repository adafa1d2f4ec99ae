/*
 * Draws sample cards in fixed states, without sending anything. One view turns a table of card
 * bodies into the messages of a made-up conversation and passes them through the chat's own
 * Bubble, so they look as they do in a chat. The other draws the card of a shared profile
 * directly, in a full and a sparse form.
 */
import { useMemo } from "react";
import { Bubble } from "#features/chat/bubble/bubble.tsx";
import { liveLocText, liveStopped } from "#records/cards/location.ts";
import { newConversation } from "#records/conversation.ts";
import { type MediaKind, newMessage } from "#records/message.ts";
import { useAppState } from "#ui/app-scope.tsx";
import kit from "#ui/kit/kit.module.css";
import { SharedProfileCard } from "./contact/shared-profile-card.tsx";

const nothing = () => {};
const harbour = { lat: 53.5459, lon: 9.9666 };
const request = { vpa: "bea@bank", am: "150.00", note: "Ferry tickets" };
const poll = { q: "When do we sail?", o: ["Saturday", "Sunday, once the tide has turned"] };

export function MessageCards() {
  const { clock } = useAppState();
  // Kept between draws, so that the live location's end, one hour from the first draw, doesn't
  // move on with every redraw.
  const conversation = useMemo(() => {
    // A row holds the side, the kind and the body. Locations are plain text and go in as they
    // stand, the other bodies are objects and become JSON below.
    const cards: [mine: boolean, kind: MediaKind, body: string | object][] = [
      [false, "contact", { acc: "11111111-2222-3333-4444-555555555555", label: "anna" }],
      [false, "pay", request],
      [true, "pay", request],
      [true, "pay", { ...request, paid: true }],
      [false, "location", "53.545900,9.966600"],
      [true, "location", liveLocText(clock.now() + 3_600_000, harbour)],
      [false, "location", liveLocText(liveStopped, harbour)],
      [true, "poll", { ...poll, n: "The regatta", v: { anna: 0 } }],
      [false, "poll", { ...poll, a: true, t: { one: 0, two: 1 } }],
    ];
    // The place in the table gives the ids card0, card1 and so on, which also serve as React keys.
    const messages = cards.map(([mine, mediaKind, body], at) =>
      newMessage(`card${at}`, mine, typeof body === "string" ? body : JSON.stringify(body), clock.now(), {
        mediaKind,
      }),
    );
    return newConversation({ id: "bea", nickname: "", handle: "", online: false }, 0, messages);
  }, [clock]);
  return (
    <div className={kit.columns}>
      {conversation.messages.map((message) => (
        <Bubble
          key={message.id}
          conversation={conversation}
          message={message}
          album={undefined}
          albumCount={0}
          albumGone={0}
          onLongPress={undefined}
          highlighted={false}
          searchHit={false}
          selecting={false}
          onReply={nothing}
          onJumpTo={nothing}
        />
      ))}
    </div>
  );
}

/**
 * The first profile's description starts with its tag, which is cut off to leave the bio. The
 * second's is nothing but the tag, so it shows no bio, and without an avatar code its face is the
 * letter H. The titles are the keys and have to differ.
 */
export function SharedProfiles() {
  const page = { url: "https://velmura.example/p?h=harbour", host: "velmura.example" };
  return (
    <div className={kit.row}>
      {[
        {
          ...page,
          title: "Harbour Watch",
          description: "@harbour · Ships, tides and weather, each day at dawn.",
        },
        { ...page, title: "@harbour", description: "@harbour" },
      ].map((preview, at) => (
        <SharedProfileCard
          key={preview.title}
          preview={preview}
          link={{ handle: "harbour", avatar: at === 0 ? "anchor:0" : undefined }}
          onTap={nothing}
        />
      ))}
    </div>
  );
}
