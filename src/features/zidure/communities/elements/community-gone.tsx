import { V4Empty } from "../../elements/pages/v4-empty.tsx";

/** Stands for a community that the user can't see any more. */
export function CommunityGone({ problem }: { problem?: string | undefined }) {
  return <V4Empty icon="groups" title="Not found" text={problem ?? "This community is not here any more."} />;
}
