import { type PnPhoto, VoiceRef } from "#records/zidure/public-post.ts";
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
}

/** Who wrote a post, in one line. */
export function EchoAuthor({ tag, voice, size, ...mark }: EchoAuthorProps) {
  if (!voice) return <WaveMark mark={tag} size={size} letters {...mark} />;
  const { avatar, id, pav } = voice;
  return (
    <span className={styles.author} data-testid={`voice-author-${id}`}>
      <VoiceAvatar {...{ pav, id, avatar, tag, size }} />
      <Text verbatim maxLines={1} className={styles.name} style={{ fontSize: size / 2 }}>
        {VoiceRef.nameOf(voice)}
      </Text>
      <Text verbatim maxLines={1} className={styles.handle} style={{ fontSize: size * 0.44 }}>
        {VoiceRef.display(voice)}
      </Text>
    </span>
  );
}
