import { useApp } from "#ui/app-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { V4Action } from "../elements/posts/action-buttons.tsx";
import type { StoredCard } from "./collections.ts";
import { showV4FocusSheet } from "./show-focus-sheet.ts";

interface V4FocusActionProps {
  /** That of the echo and the post: "echo/post". */
  postKey: string;
  /** The post as it is to be kept, asked for when it is filed. */
  card: () => StoredCard;
  community?: boolean;
  topic?: string | undefined;
}

/** Files a post in the user's collections, and shows whether it is in one. */
export function V4FocusAction({ card, community = false, postKey, topic }: V4FocusActionProps) {
  const here = usePlace();
  const filed = useApp(({ zidure }) => zidure.collections.inFocus(postKey));
  return (
    <V4Action
      icon={filed ? "centerFocusStrong" : "centerFocusWeak"}
      tip={filed ? "In Reruv" : "Reruv"}
      colour={filed ? "var(--green)" : undefined}
      testId={`v4-focus-${postKey}`}
      onTap={() => showV4FocusSheet(here, card(), postKey, { community, topic })}
    />
  );
}
