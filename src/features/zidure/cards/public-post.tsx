import type { WaveCard } from "#records/zidure/public-post.ts";
import { Text } from "#ui/text/text.tsx";
import { EchoAvatar } from "../avatars/echo-avatar.tsx";
import { EchoMarkdown } from "../text/echo-markdown.tsx";
import styles from "./public-post.module.css";

interface V4PublicPostProps {
  card: WaveCard;
  /** Notes it as seen once it has been in sight for a while. */
  watchSeen?: boolean;
  /** What a tap on it does. */
  onOpen?: (() => void) | undefined;
  /** Fills the window, as in the pager of posts. */
  full?: boolean;
}

/** One public post, wherever posts are listed. */
export function V4PublicPost({ card: { echo, post } }: V4PublicPostProps) {
  return (
    <article className={styles.post} data-testid={`v4p-${echo.id}-${post.id}`}>
      <EchoAvatar echo={echo} size={40} />
      <Text verbatim as="strong">{`@${echo.handle}`}</Text>
      <EchoMarkdown text={post.body} size={15.5} linkify />
    </article>
  );
}
