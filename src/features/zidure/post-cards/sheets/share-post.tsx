import { type Build, hasPublicPages } from "#build";
import type { PageProps } from "#core/pages.ts";
import { showForwardPickerMulti } from "#features/sharing/forwarding/show-forward-picker.ts";
import { VelmuraPostLink } from "#records/zidure/post-link.ts";
import { WaveCard } from "#records/zidure/public-post.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { carriedBy } from "../../posts/carried.ts";
import { mediaIds } from "../../service/echo-api.ts";

export type ShareChoice = "chat" | "out" | "copy";

interface ShareSheetProps {
  chatSubtitle: string;
  outSubtitle: string;
  /** Begins the names by which tests find the lines. */
  keyPrefix: string;
}

/** Lets the user choose where something public is to go. */
export function showEchoShareSheet(here: Place, props: ShareSheetProps): Promise<ShareChoice | undefined> {
  return showVelmuraSheet(here, ShareSheet, props, { title: "Share", menu: true });
}

function ShareSheet({
  chatSubtitle,
  outSubtitle,
  keyPrefix,
  close,
}: ShareSheetProps & PageProps<ShareChoice>) {
  return (
    <>
      <SheetLine
        icon="chatBubble"
        label="Send in a Velmura chat"
        subtitle={chatSubtitle}
        testId={`${keyPrefix}-chat`}
        onTap={() => close("chat")}
      />
      <SheetLine
        icon="iosShare"
        label="Share outside Velmura"
        subtitle={outSubtitle}
        testId={`${keyPrefix}-out`}
        onTap={() => close("out")}
      />
      <SheetLine icon="link" label="Copy link" testId={`${keyPrefix}-copy`} onTap={() => close("copy")} />
    </>
  );
}

/** The address of a post, as others can open it. */
export function webLinkOf(here: Place, { echo, post }: WaveCard, { video = false } = {}): string {
  const link = { echoId: echo.id, postId: post.id, video, community: false };
  return VelmuraPostLink.toWebUri(link, here.app.program.build.hosts.web);
}

/** What goes outside Velmura, where browsers may not open the link. */
export function textOutside(build: Build, title: string, url: string, words = ""): string {
  return [...(words ? [words, ""] : []), title, ...(hasPublicPages(build) ? [url] : [])].join("\n");
}

/** A repost shares the post that it reposts. */
export async function sharePublicPost(here: Place, card: WaveCard): Promise<void> {
  const { build, platform } = here.app.program;
  const shared = carriedBy(card);
  const choice = await showEchoShareSheet(here, {
    chatSubtitle: "As a card with its picture; a tap opens it in Zidure",
    outSubtitle: hasPublicPages(build)
      ? "Its picture or clip, with a link that opens Velmura"
      : platform.can.share
        ? "Its words, with its picture or clip"
        : "Its words",
    keyPrefix: "share-post",
  });
  if (!choice || here.gone) return;
  const url = webLinkOf(here, shared, { video: shared.post.media.some(mediaIds.isVideo) });
  if (choice === "copy") {
    await platform.desk.copy(url);
    return showVelmuraSnack(here, "Link copied", { kind: "success" });
  }
  if (choice === "out") return shareOutside(here, shared, url);
  const extraCard = await here.app.zidure.cards.postCard(shared);
  if (here.gone) return;
  await showForwardPickerMulti(here, [], { title: "Send to", extraText: url, extraCard });
}

/** Shares a post with other programs: with its file, where it has one and the computer can hand it on. */
async function shareOutside(here: Place, card: WaveCard, url: string): Promise<void> {
  const { build, lang, platform } = here.app.program;
  const { echo, post } = card;
  const signed = WaveCard.signedBy(card);
  const title = signed ? lang.tx("{0} on Velmura", signed) : lang.tx("A post on Velmura");
  const text = textOutside(build, title, url, post.body.trim());
  if (!platform.can.share) {
    await platform.desk.copy(text);
    return showVelmuraSnack(here, "Copied", { kind: "success" });
  }
  if (post.media.length > 0) showVelmuraSnack(here, "Getting it ready…");
  const file = post.media.length > 0 ? await here.app.zidure.files.publicPostFile(echo.id, post) : undefined;
  // A large file takes its time, and what the computer offers would stand above the lock.
  if (here.app.ended.aborted || here.app.appLock.locked) return;
  try {
    await platform.desk.share({
      title,
      text,
      ...(file && { file: { ...file, type: file.mime } }),
    });
  } catch {
    await platform.desk.copy(text);
    showVelmuraSnack(here, "Copied", { kind: "success" });
  }
}
