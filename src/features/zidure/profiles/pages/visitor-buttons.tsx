import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { useApp } from "#ui/app-scope.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useAction } from "#ui/use-action.ts";
import { V4CapsuleButton } from "../../elements/forms/v4-buttons.tsx";
import { openVoiceMessagePage } from "../../requests/asking/open-voice-message.ts";
import styles from "./profile.module.css";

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
