/*
 * Renders sample posts, tiles, avatars, badges and two sheets from fixed data, so that these
 * components can be looked at side by side. Two echoes are parsed from JSON once, and `card` joins
 * each sample post to one of them. The exported components hand the resulting cards, which are
 * shared module-wide, to the same views that the feature uses.
 */
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { EchoPost, type WaveCard } from "#records/zidure/public-post.ts";
import kit from "#ui/kit/kit.module.css";
import { Openers } from "#ui/kit/openers.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { EchoBadge } from "../avatars/echo-badge.tsx";
import { VoiceAvatar } from "../avatars/voice-avatar.tsx";
import { WaveMark } from "../avatars/wave-mark.tsx";
import { V4PublicPost } from "./public-post.tsx";
import { showMyPostCounts } from "./sheets/counts-sheet.tsx";
import { showV4ReportSheet } from "./sheets/report-sheet.tsx";
import { WaveTile } from "./wave-tile.tsx";

const bea = PublicEcho.fromJson({
  id: "bea",
  handle: "bea",
  title: "Bea",
  kind: "voice",
  pav: "paw:0",
  topics: ["nature", "travel"],
});
const gardeners = PublicEcho.fromJson({ id: "gardeners", handle: "gardeners", kind: "echo" });

/**
 * One body that mixes many kinds of markup: heading, emphasis, a tag, a link, a picture, a quote,
 * a numbered list and a table. The backticks around "noon" are escaped because the text itself is
 * a template literal.
 */
const markdown = `# The sea
It is **cold**, *grey* and ~~warm~~ #wet. See [the tides](https://tides.example).
![A wave](https://tides.example/wave.png)

> Low water is at \`noon\`.

1. Boots
2. A net

| day | height |
|---|---|
| today | 2 m |`;

/**
 * The post's own fields are spread last and win over the defaults: for `gone`, the id "post-bea"
 * gives way to "gone". Several samples share an echo, so without ids of their own they would
 * collide as React keys in the list of tiles.
 */
function card(echo: PublicEcho, post: Readonly<Record<string, unknown>>): WaveCard {
  const pn = "AbCdEfGhIjKl";
  return { echo, post: EchoPost.fromJson({ id: `post-${echo.id}`, pn, created: 0, ...post }) };
}

/**
 * `gone` reposts something that is named only by its ids, with no content alongside, while `waits`
 * and `removed` stand for the states around moderation.
 */
const cards = {
  long: card(bea, {
    id: "long",
    body: markdown,
    amp: 12_345,
    reverbs: 2345,
    resounds: 34_567,
    topic: "nature",
  }),
  mark: card(gardeners, { id: "mark", body: "Who has seeds?", badge: "gold" }),
  gone: card(bea, { id: "gone", ref: { kind: "resound", echo: "lost", id: "lost" } }),
  waits: card(gardeners, { id: "waits", body: "Is this seen?", status: "pending" }),
  removed: card(gardeners, { id: "removed", body: "Gone", removed: true, views: 7 }),
};

export function PublicPosts() {
  return (
    <div className={kit.columns}>
      <V4PublicPost card={cards.long} />
      <V4PublicPost card={cards.mark} />
      <V4PublicPost card={cards.gone} />
    </div>
  );
}

export function PostsOfManyEchoes() {
  // The tiles are given handlers, but a tap here changes nothing.
  const nothing = () => {};
  return (
    <div className={kit.columns}>
      {[cards.long, cards.mark, cards.waits, cards.removed].map((one) => (
        <WaveTile key={one.post.id} card={one} onOpen={nothing} onLike={nothing} />
      ))}
    </div>
  );
}

export function PublicFaces() {
  return (
    <div className={kit.row}>
      <VoiceAvatar pav="moon:7" size={64} />
      <VoiceAvatar pav="nothing:1" size={40} />
      {["AAAA0", "ABCD1", "QWER2", "ZFMN3", "TYUI4", "KLMN5", "POIU6", "MNBV7"].map((mark) => (
        <WaveMark key={mark} mark={mark} size={40} letters />
      ))}
      {["platinum", "gold", "silver", "bronze"].map((kind) => (
        <EchoBadge key={kind} kind={kind} size={18} />
      ))}
      <Text>Faces</Text>
    </div>
  );
}

export function PostSheets() {
  const here = usePlace();
  return (
    <Openers
      of={{
        "Report a profile": () => showV4ReportSheet(here, "bea"),
        "Counts of an own post": () => showMyPostCounts(here, Promise.resolve({ dislikes: 2, reports: 1 })),
      }}
    />
  );
}
