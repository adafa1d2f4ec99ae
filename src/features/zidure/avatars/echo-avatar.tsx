/*
 * Chooses the picture of an echo by its kind. A voice goes to VoiceAvatar with its pack face, its
 * photo and the tag of its conductor; any other kind gets its photo, with a globe orb as the
 * fallback.
 */
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { addresses } from "../service/echo-api.ts";
import { EchoAvatarPhoto } from "./echo-avatar-photo.tsx";
import { v4TagOf } from "./marks.ts";
import { EchoOrb, VoiceAvatar } from "./voice-avatar.tsx";

/** The picture of a profile or a community. */
export function EchoAvatar({ echo, size }: { echo: PublicEcho; size: number }) {
  const { avatar, closed, conductor, id, kind, pav } = echo;
  if (kind === "voice")
    return <VoiceAvatar pav={pav} id={id} avatar={avatar} size={size} tag={v4TagOf(conductor)} />;
  const globe = <EchoOrb icon="public" size={size} quiet={closed} />;
  if (!avatar) return globe;
  return <EchoAvatarPhoto address={addresses.avatar(id, avatar)} size={size} fallback={globe} />;
}
