import type { PageProps } from "#core/pages.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import { EchoAvatar } from "../avatars/echo-avatar.tsx";
import { WaveMark } from "../avatars/wave-mark.tsx";
import { confirmVoice } from "./confirm-voice.ts";
import styles from "./thread.module.css";

/**
 * Lets the user post as their @handle (true) or under their mark. Nothing when they leave it as it is. Words for an @handle that is gone go
 * out under the mark only if the user chooses it.
 */
export async function choosePostAs(here: Place, echo: string, now: boolean): Promise<boolean | undefined> {
  const { profile } = here.app.zidure;
  if (!profile.myVoice && !now) return false;
  const props = { echo, now };
  const chosen = await showVelmuraSheet<PostAsProps, boolean>(here, PostAsSheet, props, {
    title: "Post as",
    menu: true,
  });
  // Only a true can need the question: false and undefined pass straight through, and undefined
  // has to stay distinct from false because it means no change.
  if (!chosen || here.gone || profile.voiceConfirmedIn(echo)) return chosen;
  const confirmed = await confirmVoice(
    here,
    "This post will appear on your public profile. Your wave-mark posts here stay separate.",
  );
  // Remembered only after a yes, so a no leads to the same question next time. That no is returned
  // as false, the same value as choosing the mark.
  if (confirmed) await profile.markVoiceConfirmedIn(echo);
  return confirmed;
}

interface PostAsProps {
  echo: string;
  now: boolean;
}

function PostAsSheet({ echo, now, close }: PostAsProps & PageProps<boolean>) {
  const { myVoice, tag } = useApp(({ zidure: { keys, profile } }) => ({
    myVoice: profile.myVoice,
    tag: keys.myTagIn(echo),
  }));
  return (
    <>
      <button
        type="button"
        className={styles.postAs}
        aria-pressed={!now}
        data-testid="post-as-mark"
        onClick={() => close(false)}
      >
        {tag ? <WaveMark mark={tag} size={28} /> : <Icon name="fingerprint" size={28} />}
        <span className={styles.postAsTexts}>
          <Text className={styles.name}>Your wave-mark here</Text>
          <Text className={styles.quiet}>Not connected to your profile.</Text>
        </span>
        {!now && <Icon name="check" />}
      </button>
      {myVoice && (
        <button
          type="button"
          className={styles.postAs}
          aria-pressed={now}
          data-testid="post-as-voice"
          onClick={() => close(true)}
        >
          <EchoAvatar echo={myVoice} size={28} />
          <span className={styles.postAsTexts}>
            <Text verbatim className={styles.name}>
              {PublicEcho.display(myVoice)}
            </Text>
            <Text className={styles.quiet}>Appears on your public profile.</Text>
          </span>
          {now && <Icon name="check" />}
        </button>
      )}
    </>
  );
}
