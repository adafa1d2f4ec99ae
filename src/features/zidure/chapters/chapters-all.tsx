/*
 * Wraps the common feed, narrowed to the form "chapter" and without flashes, in a page with its
 * own bar. Refreshing names the same form, so that what is fetched matches what is listed.
 */
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { V4HomeMark } from "../elements/pages/home-mark.tsx";
import { refreshFeed } from "../feeds/refresh-feed.ts";
import { V4Home } from "../feeds/v4-home.tsx";

/** All long posts in one list. */
export function V4ChaptersAll() {
  const here = usePlace();
  const bar = (
    <VelmuraAppBar title="Chapters" home={false} actions={<V4HomeMark />} testId="v4-chapters-all" />
  );
  return (
    <PageScaffold appBar={bar}>
      <V4Home form="chapter" withFlashes={false} onRefresh={() => void refreshFeed(here, "chapter")} />
    </PageScaffold>
  );
}
