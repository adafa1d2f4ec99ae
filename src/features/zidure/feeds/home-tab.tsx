/*
 * Draws the feed of one form under a header, with a refresh that the header's button and the feed
 * itself share. In a narrow window it adds the button to the communities and the one for a new
 * post, both left out when the window is wide.
 */
import type { V4Form } from "#records/zidure/form-limits.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { V4CommunitiesButton } from "../communities/lists/communities-button.tsx";
import { v4FormName } from "../elements/forms/form-name.ts";
import { V4PostFab } from "../elements/forms/v4-buttons.tsx";
import { V4RefreshButton } from "../elements/pages/refreshing.tsx";
import { V4Header } from "../elements/pages/v4-header.tsx";
import { createPost } from "../front/create-post.ts";
import { useDesk } from "../front/desk.ts";
import styles from "./home-tab.module.css";
import { refreshFeed } from "./refresh-feed.ts";
import { V4Home } from "./v4-home.tsx";

/** A feed below its header. */
export function HomeTab({ form }: { form: V4Form }) {
  const here = usePlace();
  const { toTop, wide } = useDesk();
  // Follows the feed and not the button, so it is also busy during a reload that was begun
  // elsewhere.
  const loading = useApp(({ zidure }) => zidure.home.feed(form).loading);

  async function refresh(): Promise<void> {
    const { front } = here.app.zidure;
    // Has to be read before the wait. Read afterwards, it would equal front.tab in every case, and
    // the page would jump to the top in whichever tab is open.
    const { tab } = front;
    const answered = await refreshFeed(here, form);
    // The user may be reading in another tab by now.
    if (answered && !here.gone && front.tab === tab) toTop();
  }

  const bar = (
    <V4Header {...(wide ? { label: v4FormName(form) } : { title: v4FormName(form) })}>
      <V4RefreshButton busy={loading} onRefresh={refresh} />
      {!wide && <V4CommunitiesButton />}
    </V4Header>
  );
  return (
    <div className={styles.tab}>
      <PageScaffold appBar={bar}>
        <V4Home form={form} onRefresh={refresh} />
      </PageScaffold>
      {!wide && <V4PostFab onTap={() => attempt(here, () => createPost(here, form))} testId="v4-fab" />}
    </div>
  );
}
