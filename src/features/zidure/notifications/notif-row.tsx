/*
 * Draws one entry of the notification list: a large button with face, texts and time, and beside
 * it the cross for a mention and the picture of the post. All that is shown comes from the entry
 * and the day that are passed in. Opening the target goes through `attempt`, while removing a
 * mention goes through the inbox, and the row itself keeps no state.
 */
import { memo } from "react";
import { useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { VoiceAvatar } from "../avatars/voice-avatar.tsx";
import { WaveMark } from "../avatars/wave-mark.tsx";
import type { NotifEntry, NotifFace, NotifKind } from "./notif-entry.ts";
import styles from "./notif-row.module.css";
import { NotifThumb } from "./notif-thumb.tsx";
import { notifTimeLabel } from "./notif-when.ts";
import { openNotif } from "./open-notif.ts";

/**
 * Used only as test ids for the dot of new entries. The type asks for one per kind, so a new kind
 * can't be forgotten here.
 */
const dots: Readonly<Record<NotifKind, string>> = {
  mentions: "mention-new-dot",
  replies: "reply-new-dot",
  likes: "milestone-new-dot",
  reposts: "repost-new-dot",
  update: "update-new-dot",
};

/**
 * The row is memoized and drawn anew when one of these changes, so the caller should hand over the
 * same entry object and the same `today` as long as it can.
 */
interface NotifRowProps {
  entry: NotifEntry;
  /** Any time of the present day. */
  today: number;
  /**
   * Comes from the list around the row and is passed on to the button and to the cross, so that
   * both join or leave the tab order together.
   */
  tabIndex: number;
}

/** One notification. A tap anywhere opens what it is about. */
export const NotifRow = memo(function NotifRow({ entry, today, tabIndex }: NotifRowProps) {
  const here = usePlace();
  const lang = useLang();
  const { at, body, detail, face, isNew, kind, mention, picture, testId, title } = entry;
  return (
    <div className={styles.row} data-testid={testId}>
      <button
        type="button"
        className={styles.open}
        tabIndex={tabIndex}
        onClick={() => void attempt(here, () => openNotif(here, entry.target))}
      >
        <Face face={face} />
        <span className={styles.texts}>
          <Text {...worded(title)} maxLines={2} className={styles.title} />
          {body && <Text {...worded(body)} maxLines={2} className={styles.body} dir="auto" />}
          {detail && (
            <Text verbatim maxLines={1} className={styles.detail} dir="auto">
              {detail}
            </Text>
          )}
        </span>
        <span className={styles.end}>
          <Text verbatim className={styles.time}>
            {notifTimeLabel(at, today, lang)}
          </Text>
          {isNew && (
            <span className={styles.dot} role="img" aria-label={lang.tx("New")} data-testid={dots[kind]} />
          )}
        </span>
      </button>
      {mention && <Dismiss mention={mention} tabIndex={tabIndex} />}
      {picture && <NotifThumb picture={picture} />}
    </div>
  );
});

/**
 * Stands beside the large button, not inside it, since HTML allows no button within a button. So a
 * tap on the cross doesn't open the entry as well.
 */
function Dismiss({ mention, tabIndex }: { mention: string; tabIndex: number }) {
  const { inbox } = useAppState().zidure;
  const { run } = useAction(async () => {
    // Looked up at the tap, not at drawing, because the entry holds just the id. If the mention
    // has gone from the inbox in the meantime, nothing happens.
    const found = inbox.voiceMentions.find(({ id }) => id === mention);
    if (found) await inbox.dismissMention(found);
  });
  return (
    <IconButton
      icon="close"
      size={18}
      label="Remove from this list"
      className={styles.dismiss}
      tabIndex={tabIndex}
      data-testid={`mention-dismiss-${mention}`}
      onClick={() => run()}
    />
  );
}

/**
 * The two forms of a face are told apart by the key `icon`. A face with a voice shows its avatar;
 * one without falls back on the mark drawn from its tag, with `pav` and `photo` where there are
 * any.
 */
function Face({ face }: { face: NotifFace }) {
  if ("icon" in face) return <NotifIcon {...face} />;
  const { pav, photo, tag, voice } = face;
  return (
    <span className={styles.face}>
      {voice ? (
        <VoiceAvatar pav={voice.pav} id={voice.id} avatar={voice.avatar} tag={tag} size={38} />
      ) : (
        <WaveMark mark={tag} size={38} pav={pav} photo={photo} />
      )}
    </span>
  );
}

/** A sign for what was done. */
export function NotifIcon({ icon, danger = false }: Extract<NotifFace, { icon: unknown }>) {
  // React writes out both values of a data attribute, so `data-danger="false"` is there too, and a
  // style has to ask for the value, not for the attribute.
  return (
    <span className={`${styles.face} ${styles.sign}`} data-danger={danger}>
      <Icon name={icon} size={19} />
    </span>
  );
}
