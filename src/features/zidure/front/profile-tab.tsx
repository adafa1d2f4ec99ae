import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { V4Empty } from "../elements/v4-empty.tsx";
import { V4Header } from "../elements/v4-header.tsx";
import { openV4Focus } from "../saved/open-focus.ts";

/** There are no profiles yet, but what the user has saved can be read. */
export function ProfileTab() {
  const here = usePlace();
  return (
    <PageScaffold appBar={<V4Header title="Profile" />}>
      <V4Empty
        icon="personOutline"
        title="Not available in this build"
        text="What you have filed in your Reruv is here."
        action={{ label: "Reruv", run: () => void openV4Focus(here) }}
      />
    </PageScaffold>
  );
}
