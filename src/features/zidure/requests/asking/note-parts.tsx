/*
 * Supplies the parts around the field of a note to somebody: the identity under which it is sent,
 * the room left and an error. The identity is worked out from the state of the app, and the form
 * of its tag decides which face is drawn. The other two parts only show what they are given.
 */
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { VoiceAvatar } from "../../avatars/voice-avatar.tsx";
import { WaveMark } from "../../avatars/wave-mark.tsx";
import styles from "./notes.module.css";
import type { NoteTo } from "./use-note.ts";

const faceSize = 32;

/** As whom the user asks, and who will learn what of them. */
export function AppearsAs({ met, target }: NoteTo) {
  // `tag` tells the cases apart: undefined stands for the user's profile, five characters or more
  // for a mark, and anything shorter for a mark that isn't known yet, which gets an empty box of
  // the same size so that the line doesn't jump.
  const { name, tag, ...face } = useApp(({ zidure: { follows, keys, profile, sentRequests } }) => {
    const { echo, isVoice } = sentRequests.requestIdentityFor(target, met);
    const { myVoice } = profile;
    if (isVoice && myVoice) {
      const { avatar, id, pav } = myVoice;
      return { name: PublicEcho.display(myVoice), tag: undefined, id, avatar, pav };
    }
    // The target stands in only if it is the very echo in which the user appears. For another echo
    // that isn't followed there is no name, and the name is left out.
    const known = follows.attuned.get(echo) ?? (echo === target.id ? target : undefined);
    return { name: known && PublicEcho.display(known), tag: keys.myTagIn(echo) ?? "" };
  });
  return (
    <div className={styles.who}>
      <Text className={styles.heading}>You will appear as</Text>
      <div className={styles.as} data-testid="voice-message-as">
        {tag === undefined ? (
          <VoiceAvatar {...face} size={faceSize} />
        ) : tag.length >= 5 ? (
          <WaveMark mark={tag} size={faceSize} letters />
        ) : (
          <span style={{ width: faceSize, height: faceSize }} />
        )}
        {name && (
          <Text verbatim maxLines={1} data-quiet={tag !== undefined}>
            {name}
          </Text>
        )}
      </div>
      <Text
        as="p"
        className={styles.line}
        slots={[PublicEcho.display(target)]}
        data-testid="voice-message-line"
      >
        {
          "Only {0} can read this. It carries your Velmura :Handle, and if they accept you both become :Handles in Velmura chats."
        }
      </Text>
    </div>
  );
}

export function NoteRoom({ room }: { room: number }) {
  // The number may fall below zero: 0 and -25 both set `data-full`, and the latter reads "-25
  // characters left".
  return (
    <Text className={styles.room} data-full={room <= 0} data-testid="voice-message-left">
      {room === 1 ? "1 character left" : `${room} characters left`}
    </Text>
  );
}

export function NoteError({ error }: { error: string | undefined }) {
  if (error === undefined) return null;
  return (
    <Text as="p" role="alert" className={styles.error} data-testid="voice-message-error">
      {error}
    </Text>
  );
}
