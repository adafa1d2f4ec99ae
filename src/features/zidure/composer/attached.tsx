/*
 * Shows the pictures, clip, recording and voice note of a draft, each part only when there is one.
 * It holds no state of its own: useDraft picks the fields from the draft's media, and the remove
 * buttons call back into that same object, which then tells the draft that it changed. A recording
 * under way has no remove button; it has to become a voice note before it can be taken away here.
 */
import type { ReactNode } from "react";
import { fmtDur } from "#features/media/recording-time.ts";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { Text } from "#ui/text/text.tsx";
import { isGifBytes } from "../media/gifs.ts";
import styles from "./attached.module.css";
import type { PostDraft } from "./post-draft.ts";
import { useDraft } from "./use-draft.ts";

/** What the draft has beside its words. All of it can be taken away again. */
export function Attached({ draft }: { draft: PostDraft }) {
  const { media } = draft;
  const { busy, clip, note, pictures, recorded } = useDraft(draft, ({ busy }) => ({
    busy,
    clip: media.clip,
    note: media.note,
    pictures: media.pictures,
    recorded: media.recorded,
  }));
  // Disabled while the draft is busy, so nothing is taken away under work still going on.
  const remove = (label: string, run: () => void) => (
    <IconButton
      icon="close"
      size={18}
      label={label}
      className={styles.remove}
      disabled={busy}
      onClick={run}
    />
  );
  // recorded is compared with undefined because a recording starts at 0 seconds. The clip's time
  // is rounded from its milliseconds, so 12,400 ms reads 12 s, though its own seconds field,
  // rounded up, holds 13.
  return (
    <>
      {pictures.length > 0 && (
        <div className={styles.pictures} data-testid="v4-post-pictures">
          {pictures.map(({ bytes, id }) => (
            <div key={id} className={styles.picture}>
              <BytesPicture bytes={bytes} />
              {isGifBytes(bytes) && (
                <Text verbatim className={styles.gif}>
                  GIF
                </Text>
              )}
              {remove("Remove picture", () => media.removePicture(id))}
            </div>
          ))}
        </div>
      )}
      {clip && (
        <div className={styles.clip} data-testid="v4-post-clip">
          <span className={styles.poster}>{clip.poster && <BytesPicture bytes={clip.poster} />}</span>
          <Text className={styles.title}>Clip</Text>
          <Text slots={[Math.round(clip.ms / 1000)]}>{"{0} s"}</Text>
          {remove("Remove clip", () => media.removeClip())}
        </div>
      )}
      {recorded !== undefined && (
        <Row icon={<span className={styles.dot} />} title="Recording…">
          <Text verbatim role="timer" data-testid="v4-post-voice-time">
            {`${fmtDur(recorded)} / ${fmtDur(draft.limits.voiceSeconds)}`}
          </Text>
        </Row>
      )}
      {note && (
        <Row icon={<Icon name="graphicEq" />} title="Voice note">
          <Text slots={[note.seconds]}>{"{0} s"}</Text>
          {remove("Remove voice note", () => media.removeNote())}
        </Row>
      )}
    </>
  );
}

/**
 * Shared by the recording and the finished note, so both are laid out alike.
 */
function Row({ icon, title, children }: { icon: ReactNode; title: string; children: ReactNode }) {
  return (
    <div className={styles.note}>
      {icon}
      <Text className={styles.title}>{title}</Text>
      {children}
    </div>
  );
}
