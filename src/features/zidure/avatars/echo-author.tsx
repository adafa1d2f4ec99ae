import { type PnPhoto, VoiceRef } from "#records/zidure/public-post.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./faces.module.css";
import { VoiceAvatar } from "./voice-avatar.tsx";
import { WaveMark } from "./wave-mark.tsx";

interface EchoAuthorProps {
  /** Their mark: four letters and a digit. */
  tag: string;
  /** The @handle that they posted as, if any. */
  voice: VoiceRef | undefined;
  size: number;
  pav?: string | undefined;
  badge?: string | undefined;
  photo?: PnPhoto | undefined;
  /** The echo in which the user meets them. */
  met?: string | undefined;
  /** It leads nowhere, since it stands in something that can be tapped itself. */
  still?: boolean;
}

/** Who wrote a post, in one line. An @handle leads to its profile. */
export function EchoAuthor({ tag, voice, size, met, still = false, ...mark }: EchoAuthorProps) {
  const here = usePlace();
  if (!voice) return <WaveMark mark={tag} size={size} letters {...mark} />;
  const { avatar, id, pav } = voice;
  const testId = `voice-author-${id}`;
  const inside = (
    <>
      <VoiceAvatar pav={pav} id={id} avatar={avatar} tag={tag} size={size} />
      <Text verbatim maxLines={1} className={styles.name} style={{ fontSize: size / 2 }}>
        {VoiceRef.nameOf(voice)}
      </Text>
      <Text verbatim maxLines={1} className={styles.handle} style={{ fontSize: size * 0.44 }}>
        {VoiceRef.display(voice)}
      </Text>
    </>
  );
  if (still)
    return (
      <span className={styles.author} data-testid={testId}>
        {inside}
      </span>
    );
  return (
    <button
      type="button"
      className={`${styles.author} ${styles.open}`}
      data-testid={testId}
      onClick={() => void here.app.zidure.ways.showProfile(here, voice.handle, { seed: voice, met })}
    >
      {inside}
    </button>
  );
}
