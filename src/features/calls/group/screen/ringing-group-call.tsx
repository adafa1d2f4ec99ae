/*
 * Shows a bar while a group call rings and passes on the user's answer. It keeps no state of its
 * own: the call's id, title and kind are read from the app together, and both buttons share one
 * handler that differs in a yes or no.
 */
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { noAnswerYet } from "#ui/gestures/no-click-yet.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "../../screen/elements/docked-call-banner.module.css";
import { callTitle } from "../call/shown-group-call.ts";

/** A group's call, until the user answers. */
export function RingingGroupCall() {
  const here = usePlace();
  const { calls } = useAppState();
  const lang = useLang();
  // With the setting that hides who calls, a neutral title takes the place of the group's name, so
  // the name never reaches the markup below.
  const { cid, title, video } = useApp((app) => {
    const { cid, gid = "", video = false } = app.calls.groupRing.ringing ?? {};
    const isHidden = app.settings.callHidePeerIdentity;
    return { cid, video, title: isHidden ? lang.tx("Velmura group call") : callTitle(app, gid) };
  });
  if (cid === undefined) return null;
  // The id is the one this bar was drawn with, so a press answers the call that the user saw.
  const choose = (answer: boolean) => () => attempt(here, () => calls.groupRing.ringAction(answer, cid));
  return (
    <section
      ref={noAnswerYet}
      data-unasked
      className={styles.bar}
      role="alert"
      aria-label={lang.tx("Incoming call")}
      data-testid="ringing-group-call"
    >
      <Icon name={video ? "videocam" : "call"} size={20} />
      <span className={styles.title}>
        <Text maxLines={1} slots={[title]}>
          {video ? "Incoming video call · {0}" : "Incoming call · {0}"}
        </Text>
      </span>
      <button type="button" className={styles.back} onClick={choose(true)}>
        <Text>Join</Text>
      </button>
      <IconButton icon="callEnd" label="Decline" className={styles.end} onClick={choose(false)} />
    </section>
  );
}
