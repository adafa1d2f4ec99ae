/*
 * Shows a page of saved posts, picked by a collection's id or by a topic's code. The collection
 * wins if the id finds one; otherwise the saved posts are filtered by topic. Only a collection
 * gets the menu button and rows that can be taken out, since a topic's posts are worked out from
 * the posts themselves and there is no list to take them from.
 */
import type { PageProps } from "#core/pages.ts";
import { EchoTopics } from "#records/zidure/topics.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Removable } from "../elements/forms/removable.tsx";
import { V4HomeMark } from "../elements/pages/home-mark.tsx";
import { V4Empty } from "../elements/pages/v4-empty.tsx";
import type { SavedPost } from "../state/v4-records.ts";
import { FiledPost } from "./filed-post.tsx";
import { focusMenu } from "./focus-menu.tsx";
import { topicOf } from "./words.ts";

const keyOf = ({ key }: SavedPost) => key;

interface V4FocusDetailProps {
  /** A collection, or else the saved posts about this topic. */
  id?: string;
  topic?: string;
}

/** The posts of one collection, or about one topic. */
export function V4FocusDetail({ id = "", topic = "" }: V4FocusDetailProps & PageProps) {
  const here = usePlace();
  const { collections } = useAppState().zidure;
  const { collection, saved } = useApp(() => ({ collection: collections.get(id), saved: collections.saved }));
  // An id whose collection is gone, opened without a topic, falls to the second case. There the
  // check for "" turns down every post, so the page shows its empty notice.
  const posts = collection
    ? collections.postsOf(collection)
    : saved.filter((post) => topic !== "" && topicOf(post)?.code === topic);

  async function showMenu(): Promise<void> {
    if (collection) await focusMenu(here, collection);
    // The menu may have deleted the collection. The variable still holds what was there when the
    // page was drawn, so the store is asked again by id, and the page is left when it finds
    // nothing.
    if (!collections.get(id)) here.leave?.();
  }

  const menu = collection && (
    <IconButton
      icon="moreVert"
      size={24}
      label="More"
      data-testid="v4-focus-detail-menu"
      onClick={showMenu}
    />
  );
  const title = collection ? verbatim(collection.name) : EchoTopics.byCode(topic)?.label;
  const bar = (
    <VelmuraAppBar
      {...(title && { title })}
      home={false}
      actions={
        <>
          {menu}
          <V4HomeMark />
        </>
      }
    />
  );
  return (
    <PageScaffold appBar={bar}>
      {posts.length === 0 && (
        <V4Empty
          icon="centerFocusStrong"
          title="Nothing here yet"
          text="Tap the Reruv button under a post to file it here."
        />
      )}
      <RowsInSight name={title ?? "Reruv"} items={posts} keyOf={keyOf}>
        {(post, tabIndex) =>
          collection ? (
            <Removable
              remove={() =>
                collections.toggleInFocus(collection.id, post.key, post.card, { community: post.c })
              }
              testId={`v4-focus-item-${post.key}`}
            >
              <FiledPost post={post} tabIndex={tabIndex} />
            </Removable>
          ) : (
            <FiledPost post={post} tabIndex={tabIndex} />
          )
        }
      </RowsInSight>
    </PageScaffold>
  );
}
