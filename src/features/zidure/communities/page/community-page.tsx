import { useEffect } from "react";
import type { PageProps } from "#core/pages.ts";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { V4Band } from "../../elements/rules.tsx";
import { V4Header } from "../../elements/v4-header.tsx";
import { V4CommunityPost } from "../cards/community-post.tsx";

/** A community: who it is for, and what is posted there. */
export function CommunityPage({ community }: { community: string } & PageProps) {
  const app = useAppState();
  const here = usePlace();
  const { memberships, reading } = app.zidure.communities;
  const { membership, posts } = useApp(({ zidure }) => {
    const membership = zidure.communities.memberships.readingOf(community);
    return { membership, posts: membership?.posts };
  });
  useEffect(() => {
    const fetched = memberships.mine.has(community)
      ? reading.refreshCommunity(community)
      : reading.visit(community);
    app.aside("community_read_fail", fetched);
  }, [app, community, memberships, reading]);
  const shown = posts?.filter(({ parent, removed }) => !parent && !removed) ?? [];
  return (
    <PageScaffold appBar={<V4Header title={membership ? CommunityInfo.display(membership.info) : ""} />}>
      {membership && (
        <RowsInSight name="Posts" items={shown} keyOf={({ id }) => id}>
          {(post, tabIndex) => (
            <>
              <V4CommunityPost
                {...{ membership, post, tabIndex }}
                communityLine={false}
                onComment={() => void here.app.zidure.ways.openCommunityThread(here, community, post.id)}
              />
              <V4Band />
            </>
          )}
        </RowsInSight>
      )}
    </PageScaffold>
  );
}
