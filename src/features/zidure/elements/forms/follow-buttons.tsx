/*
 * Lets the user follow somebody, and lets them stop. Both buttons follow through `useFollow` and
 * read the present state through `useFollowed`, so they change with the app's state rather than
 * keeping their own. Only the pill can unfollow, and it asks in a menu first.
 */
import { useRef } from "react";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useMenu } from "#ui/over/popups/popup-menu.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./follow-buttons.module.css";
import { V4CapsuleButton } from "./v4-buttons.tsx";

/** Follows whoever wrote a post. There is none for those who are followed already. */
export function V4FollowButton({ echo }: { echo: PublicEcho }) {
  // Called before the early return, so that the hooks stay the same once the echo is followed and
  // the button goes.
  const follow = useFollow(echo);
  if (useFollowed(echo)) return null;
  return (
    <V4CapsuleButton
      label="Follow"
      onPressed={follow.run}
      busy={follow.busy}
      testId={`v4-follow-${echo.id}`}
    />
  );
}

interface V4FollowPillProps {
  echo: PublicEcho;
  testId: (deed: "follow" | "following") => string;
}

/** Says in a list or a profile whether somebody is followed, and changes it. There is none for the user themselves. */
export function V4FollowPill({ echo, testId }: V4FollowPillProps) {
  const { zidure } = useAppState();
  const place = useRef<HTMLSpanElement>(null);
  const menu = useMenu();
  const follow = useFollow(echo);
  const here = usePlace();
  const unfollow = useAction(() => zidure.follows.fadePublic(echo.id));
  const ask = async () => {
    // The menu needs the drawn pill as its anchor; without one there is nothing to ask.
    if (!place.current) return;
    const entries = [{ value: "unfollow", label: "Unfollow", icon: "personRemove" }] as const;
    const chosen = await menu(place.current, { name: "Following", entries });
    // Closing the menu without a choice leaves the follow as it is.
    if (chosen) void unfollow.run();
  };
  const isFollowed = useFollowed(echo);
  // Stands after the other hooks, since it may end the drawing.
  if (useApp(({ zidure }) => zidure.profile.isOwnVoice(echo))) return null;
  return (
    <span ref={place} className={styles.pill}>
      <V4CapsuleButton
        label={isFollowed ? "Following" : "Follow"}
        filled={!isFollowed}
        onPressed={isFollowed ? () => attempt(here, ask) : follow.run}
        // A follow that takes long can be taken back.
        busy={unfollow.busy || (follow.busy && !isFollowed)}
        testId={testId(isFollowed ? "following" : "follow")}
      />
    </span>
  );
}

function useFollowed({ id }: PublicEcho): boolean {
  return useApp(({ zidure }) => zidure.follows.isFollowed(id));
}

function useFollow(echo: PublicEcho) {
  const here = usePlace();
  return useAction(async () => {
    // The outcome is told from the place of the button, whether or not the button is still shown
    // for this echo.
    tellOutcome(here, await here.app.zidure.follows.attunePublic(echo));
  });
}
