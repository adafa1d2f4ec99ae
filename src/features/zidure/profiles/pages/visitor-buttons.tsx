import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { V4CapsuleButton } from "../../elements/forms/v4-buttons.tsx";
import { openVoiceMessagePage } from "../../requests/asking/open-voice-message.ts";
import styles from "./profile.module.css";

/** Whether strangers may ask them to talk. */
export function takesRequests({ box, dm }: PublicEcho): boolean {
  return dm && Boolean(box);
}

/**
 * For the "Message" of their profile: opens the chat with whoever has answered, and asks others to talk. Nothing when they were asked
 * today, which is enough.
 */
export function useMessage(voice: PublicEcho, ask: () => unknown): (() => void) | undefined {
  const { home } = useAppState();
  const { chat, requested } = useApp(({ zidure: { sentRequests } }) => ({
    chat: sentRequests.chatWith(voice),
    requested: takesRequests(voice) && sentRequests.requestedToday(voice),
  }));
  const { run } = useAction(() => (chat ? home.openAbove(chat) : ask()));
  return requested && !chat ? undefined : run;
}

/** For somebody whom the user has blocked: says so, and lets them in again. */
export function BlockedLine({ voice }: { voice: PublicEcho }) {
  const { inbox } = useAppState().zidure;
  const isBlocked = useApp(() => inbox.blockedKeysOf(voice).length > 0);
  const { run } = useAction(async () => {
    for (const key of inbox.blockedKeysOf(voice)) await inbox.unblockEchoSender(key);
  });
  if (!isBlocked) return null;
  return (
    <div className={styles.blocked} data-testid="v4-visitor-blocked">
      <Icon name="block" size={20} />
      <Text>Blocked</Text>
      <TextButton label="Unblock" onPressed={run} />
    </div>
  );
}

/** Asks them to talk, where they take that. */
export function MessageButton({ voice, met }: { voice: PublicEcho; met: string | undefined }) {
  const here = usePlace();
  const message = useMessage(voice, () =>
    takesRequests(voice)
      ? openVoiceMessagePage(here, voice, met)
      : showVelmuraSnack(here, ["{0} does not take message requests.", `@${voice.handle}`]),
  );
  return (
    <span className={styles.button}>
      <V4CapsuleButton
        label={message ? "Message" : "Requested"}
        onPressed={message}
        testId={message ? "v4-visitor-message" : "v4-visitor-requested"}
      />
    </span>
  );
}
