/*
 * Draws one saved post as a row, from the copy kept with it. A public post is read back into a
 * card and drawn as a post, while a community post gets a plain row with a lock, its words and the
 * community's name. Tapping a community row opens the live thread if the post can still be read
 * there, and otherwise a page made from the kept copy. A kept chapter also opens whole from its
 * copy, without going through its thread.
 */
import { useMemo } from "react";
import { asText } from "#core/json.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text } from "#ui/text/text.tsx";
import { V4Band } from "../elements/forms/rules.tsx";
import { V4HomeMark } from "../elements/pages/home-mark.tsx";
import { echoesRoute } from "../front/routes.tsx";
import { V4PublicPost } from "../post-cards/public-post.tsx";
import type { SavedPost } from "../state/v4-records.ts";
import { EchoMarkdown } from "../text/echo-markdown.tsx";
import { V4FocusAction } from "./focus-action.tsx";
import styles from "./saved.module.css";
import { cardOf } from "./words.ts";

/** A saved post as it was when it was filed. */
export function FiledPost({ post, tabIndex }: { post: SavedPost; tabIndex: number }) {
  const here = usePlace();
  // Reading the kept JSON makes a new card, so the result is held until the saved post itself is
  // another object.
  const card = useMemo(() => cardOf(post), [post]);
  // Community posts give no card either, so c is what tells them from a public post that can't be
  // read. Only the latter draws nothing, not even its band.
  if (!card && !post.c) return null;
  return (
    <>
      {card ? (
        <V4PublicPost
          card={card}
          tabIndex={tabIndex}
          onOpen={
            card.post.form === "chapter" ? () => void echoesRoute(here, FiledChapter, { card }) : undefined
          }
        />
      ) : (
        <CommunityPost post={post} tabIndex={tabIndex} />
      )}
      <V4Band />
    </>
  );
}

/** All of a long post as it was kept, since its thread may be out of reach or gone. */
function FiledChapter({ card }: { card: WaveCard }) {
  return (
    <PageScaffold appBar={<VelmuraAppBar title="Reruv" home={false} actions={<V4HomeMark />} />}>
      <V4PublicPost card={card} whole />
    </PageScaffold>
  );
}

/** Opens its thread, or all that was kept of it where the user can't read the community any more. */
function CommunityPost({ post, tabIndex }: { post: SavedPost; tabIndex: number }) {
  const here = usePlace();
  const { card, key } = post;
  // The key has the form "echo/post", here the community and the post's id. The defaults keep both
  // as strings when a part is missing.
  const [community = "", id = ""] = key.split("/");
  // Undefined when there is no reading of the community, and false when the post is not in it, is
  // marked as removed or has no text. Both lead to the kept copy.
  const isThere = useApp(({ zidure }) =>
    zidure.communities.memberships
      .readingOf(community)
      ?.posts.some((one) => one.id === id && !one.removed && one.text !== undefined),
  );
  const open = () =>
    isThere
      ? here.app.zidure.ways.openCommunityThread(here, community, id)
      : echoesRoute(here, FiledCommunityPost, { post });
  return (
    <div className={styles.filed}>
      <button type="button" className={styles.row} tabIndex={tabIndex} onClick={() => void open()}>
        <Icon name="lock" />
        <span className={styles.texts}>
          <Text verbatim maxLines={2} className={styles.name}>
            {asText(card.title) || asText(card.text) || ""}
          </Text>
          <Text verbatim maxLines={1} className={styles.subtitle}>{`:::${asText(card.name) ?? ""}`}</Text>
        </span>
      </button>
      <V4FocusAction postKey={key} card={() => card} community />
    </div>
  );
}

function FiledCommunityPost({ post: { card } }: { post: SavedPost }) {
  const title = asText(card.title);
  return (
    <PageScaffold appBar={<VelmuraAppBar title="Reruv" home={false} actions={<V4HomeMark />} />}>
      <article className={styles.kept}>
        <Text verbatim className={styles.subtitle}>{`:::${asText(card.name) ?? ""}`}</Text>
        {title && (
          <Text verbatim selectable as="h2" dir="auto" className={styles.name}>
            {title}
          </Text>
        )}
        <EchoMarkdown text={asText(card.text) ?? ""} size={15} />
      </article>
    </PageScaffold>
  );
}
