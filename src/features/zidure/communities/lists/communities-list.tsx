/*
 * Shows a list of communities as a page of its own, under a bar with a back button and the title.
 * It neither fetches, sorts nor filters: whoever opens it hands over the title and the
 * communities, and the rows come in that order. Each row looks up for itself whether the user is a
 * member.
 */
import type { PageProps } from "#core/pages.ts";
import type { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { BackButton } from "#ui/elements/buttons/back-button.tsx";
import type { Words } from "#ui/language/lang.ts";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { V4Band } from "../../elements/forms/rules.tsx";
import { V4CommunityRow } from "./community-rows.tsx";
import styles from "./lists.module.css";

interface V4CommunitiesListProps {
  title: Words;
  /**
   * The ids serve as the keys of the rows, so each community may be in here just once.
   */
  communities: readonly CommunityInfo[];
}

/** All communities that something was found in. */
export function V4CommunitiesList({ title, communities, close }: V4CommunitiesListProps & PageProps) {
  const bar = (
    <div className={styles.bar}>
      <BackButton data-testid="v4-communities-back" onClick={() => close()} />
      <Text {...worded(title)} as="h1" maxLines={1} />
    </div>
  );
  return (
    <PageScaffold appBar={bar}>
      <div className={styles.list} data-testid="v4-communities-list">
        <RowsInSight name="Communities" items={communities} keyOf={({ id }) => id}>
          {(info, tabIndex) => (
            <>
              <V4CommunityRow info={info} tabIndex={tabIndex} />
              <V4Band />
            </>
          )}
        </RowsInSight>
      </div>
    </PageScaffold>
  );
}
