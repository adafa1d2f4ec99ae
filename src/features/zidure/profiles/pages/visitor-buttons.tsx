import { useRef } from "react";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { useApp } from "#ui/app-scope.tsx";
import { showVelmuraSnack, tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useMenu } from "#ui/over/popups/popup-menu.tsx";
import { useAction } from "#ui/use-action.ts";
import { V4CapsuleButton } from "../../elements/forms/v4-buttons.tsx";
import { v4MenuItem } from "../../elements/menu-item.ts";
import { openVoiceMessagePage } from "../../requests/asking/open-voice-message.ts";
import styles from "./profile.module.css";

export function FollowButton({ voice }: { voice: PublicEcho }) {
  const here = usePlace();
  const menu = useMenu();
  const place = useRef<HTMLSpanElement>(null);
  const followed = useApp(({ zidure }) => zidure.follows.attuned.has(voice.id));
  const { follows } = here.app.zidure;
  const follow = useAction(async () => {
    const refusal = await follows.attunePublic(voice);
    if (!here.gone) tellOutcome(here, refusal);
  });
  const unfollow = useAction(async () => {
    if (!place.current) return;
    const entries = [v4MenuItem("unfollow", "personRemove", "Unfollow")];
    if (await menu(place.current, { name: "Following", entries })) await follows.fadePublic(voice.id);
  });
  return (
    <span ref={place} className={styles.button}>
      {followed ? (
        <V4CapsuleButton
          label="Following"
          onPressed={unfollow.run}
          busy={unfollow.busy}
          testId="v4-visitor-following"
        />
      ) : (
        <V4CapsuleButton
          label="Follow"
          filled
          onPressed={follow.run}
          busy={follow.busy}
          testId="v4-visitor-follow"
        />
      )}
    </span>
  );
}

/** Whether strangers may ask them to talk. */
export function takesRequests({ box, dm }: PublicEcho): boolean {
  return dm && Boolean(box);
}

/** Asks them to talk, where they take that. */
export function MessageButton({ voice, met }: { voice: PublicEcho; met: string | undefined }) {
  const here = usePlace();
  const takes = takesRequests(voice);
  const requested = useApp(({ zidure }) => takes && zidure.sentRequests.requestedToday(voice.id));
  const ask = useAction(() =>
    takes
      ? openVoiceMessagePage(here, voice, met)
      : showVelmuraSnack(here, ["{0} does not take message requests.", `@${voice.handle}`]),
  );
  return (
    <span className={styles.button}>
      <V4CapsuleButton
        label={requested ? "Requested" : "Message"}
        onPressed={requested ? undefined : ask.run}
        testId={requested ? "v4-visitor-requested" : "v4-visitor-message"}
      />
    </span>
  );
}
