import { asText } from "#core/json.ts";
import { Icon } from "#ui/elements/icon.tsx";
import { Text } from "#ui/text/text.tsx";
import { V4PublicPost } from "../cards/public-post.tsx";
import { V4Band } from "../elements/rules.tsx";
import type { SavedPost } from "../state/v4-records.ts";
import styles from "./saved.module.css";
import { cardOf } from "./words.ts";

/** A saved post as it was when it was filed. */
export function FiledPost({ post }: { post: SavedPost }) {
  const card = cardOf(post);
  if (!card && !post.c) return null;
  return (
    <>
      {card ? <V4PublicPost card={card} /> : <CommunityPost post={post} />}
      <V4Band />
    </>
  );
}

function CommunityPost({ post: { card } }: { post: SavedPost }) {
  return (
    <div className={styles.row}>
      <Icon name="lock" />
      <span className={styles.texts}>
        <Text verbatim maxLines={2} className={styles.name}>
          {asText(card.title) || asText(card.text) || ""}
        </Text>
        <Text verbatim maxLines={1} className={styles.subtitle}>{`:::${asText(card.name) ?? ""}`}</Text>
      </span>
    </div>
  );
}
