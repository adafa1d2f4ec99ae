/*
 * Shows a community post inside the repost that points to it. The repost holds only a reference,
 * so the post is fetched, and until it arrives a ring is shown. It is then drawn like any other
 * community post, or replaced by a notice if it was not found or is not wanted by the app.
 */
import type { ReactNode } from "react";
import type { WaveCard } from "#records/zidure/public-post.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { usePublicRead } from "../../media/use-public-read.ts";
import styles from "./community-post.module.css";
import { V4CommunityPost } from "./community-post.tsx";

interface V4RepostedCommunityPostProps {
  card: WaveCard;
  /** Says who has reposted it. */
  line: ReactNode;
}

/** A post of a community that an @handle has reposted. It is fetched from there. */
export function V4RepostedCommunityPost({ card, line }: V4RepostedCommunityPostProps) {
  const here = usePlace();
  const { reading } = useAppState().zidure.communities;
  const { echo = "", id = "" } = card.post.ref ?? {};
  // The user may be let in, or put out, while it stands here.
  const membership = useApp(({ zidure }) => zidure.communities.memberships.readingOf(echo));
  const answer = usePublicRead(`${echo}/${id}`, true, () => reading.communityPost(echo, id));
  const found = answer?.found;
  // The fetched answer may outlast the user's wishes, so the app is asked in a selector. A post it
  // does not want gets the same notice as a missing one.
  const shown = useApp(({ zidure }) => (found && zidure.wants(found.post) ? found : undefined));
  // The user's own membership comes first; the community that came with the post stands in when
  // there is none. The ring and the notice exclude each other: no answer means loading, an answer
  // with nothing to show means unavailable.
  return (
    <div className={styles.reposted} data-testid={`v4-crepost-${card.post.id}`}>
      {line}
      {!answer && <ProgressRing size={18} stroke={2} label="Loading…" />}
      {answer && !shown && (
        <Text as="p" className={styles.quiet}>
          The post that was reposted is no longer available.
        </Text>
      )}
      {shown && (
        <V4CommunityPost
          membership={membership ?? shown.community}
          post={shown.post}
          onComment={() => void here.app.zidure.ways.openCommunityThread(here, echo, id)}
        />
      )}
    </div>
  );
}
