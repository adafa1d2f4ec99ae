/*
 * Sets the feed of one form under a header whose title is left empty when the desk is wide;
 * `V4Home` does the loading and the drawing of posts.
 */
import type { V4Form } from "#records/zidure/form-limits.ts";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { V4Header } from "../elements/v4-header.tsx";
import { useDesk } from "../front/desk.ts";
import { V4Home } from "./v4-home.tsx";

const titles: Record<V4Form, string> = { clip: "Clips", chapter: "Chapters" };

/** A feed below its header. */
export function HomeTab({ form }: { form: V4Form }) {
  const { wide } = useDesk();
  return (
    <PageScaffold appBar={<V4Header title={wide ? "" : titles[form]} />}>
      <V4Home form={form} />
    </PageScaffold>
  );
}
