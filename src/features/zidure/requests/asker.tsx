/*
 * Shows who is asking to talk, as a picture, a name and the line below it. Each part branches on
 * the kind of the request: a mark is drawn from its tag, and a voice from its profile, with
 * plainer values where the profile is absent.
 */
import { VoiceRef } from "#records/zidure/public-post.ts";
import { Text } from "#ui/text/text.tsx";
import { v4MarkTone } from "../avatars/marks.ts";
import { VoiceAvatar } from "../avatars/voice-avatar.tsx";
import { V4WaveLetters } from "../avatars/wave-letters.tsx";
import { WaveMark } from "../avatars/wave-mark.tsx";
import { VoiceRequest } from "./voice-request.ts";

/** The face of somebody who asks to talk. */
export function AskerAvatar({ request, size }: { request: VoiceRequest; size: number }) {
  const tag = VoiceRequest.tag(request);
  if (request.kind === "mark") return <WaveMark mark={tag} size={size} />;
  // Without a profile the three are undefined, and the avatar has just the tag to go by.
  const { avatar, id, pav } = request.voice ?? {};
  return <VoiceAvatar avatar={avatar} id={id} pav={pav} tag={tag} size={size} />;
}

export function AskerName({
  request,
  size,
  maxLines = 1,
}: {
  request: VoiceRequest;
  size: number;
  maxLines?: number;
}) {
  if (request.kind === "mark") {
    // Only the start of the tag serves as the name, so "abcdefgh" would show "abcd". The tone
    // comes from the id of the request instead.
    const letters = VoiceRequest.tag(request).slice(0, 4);
    return <V4WaveLetters letters={letters} tone={v4MarkTone(request.id)} size={size} />;
  }
  return (
    <Text verbatim maxLines={maxLines} style={{ fontSize: size }}>
      {request.voice ? VoiceRef.nameOf(request.voice) : (request.handle ?? "")}
    </Text>
  );
}

/** What stands below their name: their @handle, or the echo in which they have their mark. */
export function askerLine({ echoHandle, handle, kind }: VoiceRequest): string {
  return kind === "voice" ? `@${handle}` : (echoHandle ?? "");
}
