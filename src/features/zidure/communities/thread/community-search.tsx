/*
 * Narrows the posts that a community's membership record already holds to those with the typed
 * phrase, newest first. Typing sends no request of its own: the query is local state, and each
 * change of it filters the same shared array again. The hits then pass zidure.wants, which drops
 * what the user doesn't want to see, and the rest go to the list. Choosing to comment on a hit
 * leads to a thread.
 */
import { useMemo, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { revOf } from "#records/zidure/communities/changing-record.ts";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import { useApp } from "#ui/app-scope.tsx";
import { BackButton } from "#ui/elements/buttons/back-button.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { VelmuraSearchField } from "#ui/text/search-field.tsx";
import { V4Band } from "../../elements/forms/rules.tsx";
import { V4Empty } from "../../elements/pages/v4-empty.tsx";
import { V4CommunityPost } from "../cards/community-post.tsx";
import { ShowOlder } from "../elements/show-older.tsx";
import styles from "./thread.module.css";

/** Finds words in the posts and replies of a community that this device holds. */
export function CommunitySearch({ community, close }: { community: string } & PageProps) {
  const here = usePlace();
  const lang = useLang();
  const [query, setQuery] = useState("");
  const { membership, posts, rev } = useApp(({ zidure }) => {
    const membership = zidure.communities.memberships.readingOf(community);
    const posts = membership?.posts;
    // The array can stay the same object while a post in it changes, so comparing posts alone
    // would miss an edit or a removal. rev goes along to give the memo below something that
    // differs.
    return { membership, posts, rev: revOf(posts ?? []) };
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: posts are changed in place
  const matches = useMemo(() => matching(posts ?? [], query), [posts, query, rev]);
  // Asked outside the memo, which runs again only for posts, query and rev. A changed answer of
  // wants would otherwise leave old hits on the page.
  const found = useApp(({ zidure }) => matches.filter((post) => zidure.wants(post)));
  const hint = membership ? lang.tx("Search {0}", CommunityInfo.display(membership.info)) : lang.tx("Search");

  // A reply opens in the thread of the post above it, if that one is held here, and otherwise in
  // its own. A reply "r1" to a held "p1" opens "p1"; with "p1" absent it opens "r1".
  function open({ id, parent }: CommunityPost): void {
    const above = posts?.find((one) => one.id === parent);
    void here.app.zidure.ways.openCommunityThread(here, community, above?.id ?? id);
  }

  const bar = (
    <div className={styles.bar}>
      <BackButton onClick={() => close()} />
      <span className={styles.field}>
        <VelmuraSearchField
          hint={hint}
          value={query}
          onChange={setQuery}
          autofocus
          testId="v4-c-search-field"
        />
      </span>
    </div>
  );
  // An empty query has no matches either, so "Nothing found" also asks for a query that isn't
  // blank.
  return (
    <PageScaffold appBar={bar}>
      {query.trim() && found.length === 0 && (
        <V4Empty icon="searchOff" title="Nothing found" text="No post or reply here has those words." />
      )}
      {membership && (
        <RowsInSight name="Posts" items={found} keyOf={({ id }) => id}>
          {(post, tabIndex) => (
            <>
              <V4CommunityPost
                membership={membership}
                post={post}
                tabIndex={tabIndex}
                onComment={() => open(post)}
              />
              <V4Band />
            </>
          )}
        </RowsInSight>
      )}
      {membership && query.trim() && <ShowOlder membership={membership} />}
    </PageScaffold>
  );
}

/** The newest first. */
function matching(posts: readonly CommunityPost[], query: string): CommunityPost[] {
  // The query is one phrase, not a set of words: "red app" finds "Red apples", but "apples red"
  // doesn't.
  const words = query.trim().toLowerCase();
  if (!words) return [];
  // filter gives a new array, so the sort leaves the order of the membership's own posts alone. A
  // post whose text is undefined is left out even if its title would match.
  return posts
    .filter(
      ({ removed, text, title = "" }) =>
        !removed && text !== undefined && `${title}\n${text}`.toLowerCase().includes(words),
    )
    .sort((one, other) => other.created - one.created);
}
