/*
 * Renders a button that fetches the posts before those already there for one membership, and tells
 * the user how that went. It renders nothing once there are none left to fetch.
 */
import type { Membership } from "#records/zidure/communities/membership.ts";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./show-older.module.css";

/** Below a list of posts: fetches those before them, while there are any. */
export function ShowOlder({ membership }: { membership: Membership }) {
  const here = usePlace();
  const { reading } = here.app.zidure.communities;
  const more = useAction(async () => tellOutcome(here, await reading.readOlder(membership)));
  // Has to stay below the hooks, since React needs the same ones on each render.
  if (!reading.hasOlder(membership)) return null;
  return (
    <div className={styles.older}>
      <TextButton label="Show more" busy={more.busy} onPressed={more.run} testId="v4-c-older" />
    </div>
  );
}
