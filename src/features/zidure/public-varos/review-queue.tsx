/*
 * Lists the posts of one echo that wait for review and lets a moderator approve or reject each of
 * them. The list reads the queue from the shared pending state and doesn't fetch it, so that has
 * to be loaded before this is shown. Each row turns its post into the node form used for threads,
 * draws what that holds, and sends the decision. No row removes itself: it goes when the queue in
 * the shared state changes.
 */
import { useMemo } from "react";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import type { EchoPost } from "#records/zidure/public-post.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { formatTime } from "#ui/language/time-labels.ts";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SheetTitleBar } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { EchoAuthor } from "../avatars/echo-author.tsx";
import { EchoMediaCarousel } from "../media/media-carousel.tsx";
import { PublicVoiceNote } from "../media/public-voice-note.tsx";
import { EchoMarkdown } from "../text/echo-markdown.tsx";
import { publicNodeOf } from "../thread/public-nodes.ts";
import { openClipAt, openPicturesAt } from "../viewer/open-viewer.ts";
import styles from "./public-varos.module.css";
import { reviewModeOf } from "./review-modes.ts";

/**
 * One shared empty list for an echo without a queue. A fresh [] on each read would be a different
 * value every time and look like a change to whoever compares by identity.
 */
const nothing: readonly EchoPost[] = [];

/** The posts that wait for the user's decision. One that is decided goes from the list. */
export function ReviewQueue({ id }: { id: string }) {
  const lang = useLang();
  // Undefined if the echo is no longer followed. The name is then empty, and the list shows
  // "Nothing waiting." even if the queue still holds posts, since a row can't be drawn without its
  // echo.
  const echo = useApp(({ zidure }) => zidure.follows.attuned.get(id));
  const waiting = useApp(({ zidure }) => zidure.pending.reviewQueue.get(id) ?? nothing);
  const name = echo ? PublicEcho.display(echo) : "";
  // The count in the title comes from the same list as the rows, so both change together when a
  // post is decided.
  return (
    <div className={styles.queue} data-testid="review-queue">
      <SheetTitleBar
        title={
          <Text as="h2" maxLines={1} className={styles.title} slots={[name, waiting.length]}>
            {"{0} · {1} waiting"}
          </Text>
        }
      />
      <Text as="p" className={styles.explained} slots={[lang.tx(reviewModeOf(echo?.review).label)]}>
        {"Review: {0}. Approve publishes and counts it; Reject keeps it out. Either is a signed action."}
      </Text>
      <div className={styles.waiting} data-scrolls>
        {echo && waiting.length > 0 ? (
          <RowsInSight name="Waiting posts" items={waiting} keyOf={({ id }) => id}>
            {(post) => <WaitingPost echo={echo} post={post} />}
          </RowsInSight>
        ) : (
          <Text as="p" className={styles.none}>
            Nothing waiting.
          </Text>
        )}
      </div>
    </div>
  );
}

function WaitingPost({ echo, post }: { echo: PublicEcho; post: EchoPost }) {
  const app = useAppState();
  const here = usePlace();
  const lang = useLang();
  // Read through the app's clock inside useApp, so that the label can follow the time as it
  // passes.
  const time = useApp(({ clock }) => formatTime(post.created, clock.now(), lang));
  // Kept between renders, so a change of the time label or of a busy button doesn't build the node
  // anew.
  const node = useMemo(() => publicNodeOf(app, { echo, post }), [app, echo, post]);
  const { audioId, badge, body, clip, images, pav, photo, tag, title, voice } = node;
  // Both buttons take this one path and differ only in the flag. The outcome goes straight to
  // tellOutcome, so a refusal is told and the post stays where it is.
  const decide = async (approve: boolean) =>
    tellOutcome(here, await app.zidure.moderation.reviewPublic(echo.id, post.id, approve));
  // Two actions rather than one, so that each button knows whether it is the one at work and shows
  // its own progress.
  const approve = useAction(() => decide(true));
  const reject = useAction(() => decide(false));
  // While one decision is on its way, the other button loses its handler, so a post can't be
  // approved and rejected at once. During an approval approve.busy is true: Approve keeps its
  // handler and shows that it is busy, and Reject gets undefined. Other rows have their own
  // actions and stay usable.
  const busy = approve.busy || reject.busy;
  return (
    <article className={styles.waits} data-testid={`waiting-${post.id}`}>
      <header className={styles.head}>
        <EchoAuthor tag={tag} voice={voice} pav={pav} badge={badge} photo={photo} size={22} />
        <Text className={styles.quiet}>{post.parent ? "Reply" : "Post"}</Text>
        <time>
          <Text verbatim>{time}</Text>
        </time>
      </header>
      {title && (
        <Text verbatim selectable as="h3">
          {title}
        </Text>
      )}
      {body.trim() && <EchoMarkdown text={body} size={15} />}
      <EchoMediaCarousel
        images={images}
        clip={clip}
        height={200}
        onOpen={(initial) => openPicturesAt(here, images, initial)}
        onPlay={(chosen) => openClipAt(here, chosen)}
      />
      {audioId && <PublicVoiceNote echo={echo.id} media={audioId} />}
      {post.hasLink && (
        <span className={styles.quiet}>
          <Icon name="link" size={16} />
          <Text>Carries a link — open it from the post to check where it goes.</Text>
        </span>
      )}
      <VelmuraButtonBar>
        <VelmuraButton
          label="Approve"
          icon="check"
          busy={approve.busy}
          onPressed={busy && !approve.busy ? undefined : approve.run}
          testId={`approve-${post.id}`}
        />
        <VelmuraButton
          label="Reject"
          icon="block"
          kind="danger"
          busy={reject.busy}
          onPressed={busy && !reject.busy ? undefined : reject.run}
          testId={`reject-${post.id}`}
        />
      </VelmuraButtonBar>
    </article>
  );
}
