import { PageScaffold } from "#ui/page-scaffold.tsx";
import { V4Empty } from "../elements/v4-empty.tsx";
import { V4Header } from "../elements/v4-header.tsx";

/** A tab that has nothing to show so far. */
export function NothingYet() {
  return (
    <PageScaffold appBar={<V4Header />}>
      <V4Empty icon="graphicEq" title="Not available in this build" />
    </PageScaffold>
  );
}
