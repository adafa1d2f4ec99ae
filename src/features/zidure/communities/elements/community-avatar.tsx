/*
 * Draws a community's icon from the best source there is: a picture just chosen, then the uploaded
 * one, then letters on a coloured ground. The lettered version also stands in when either picture
 * can't be shown.
 */
import type { ReactNode } from "react";
import type { Picture } from "#records/media/picture.ts";
import type { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { ScallopFrame } from "#ui/avatars/scallop.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { EchoAvatarPhoto } from "../../avatars/echo-avatar-photo.tsx";
import { addresses } from "../../service/echo-api.ts";
import styles from "./identity.module.css";

interface CommunityAvatarProps {
  info: Pick<CommunityInfo, "id" | "handle" | "avatar">;
  size: number;
  /** One that was just chosen and isn't uploaded yet. */
  picked?: Picture | undefined;
}

/** The icon of a community: its picture, or its letters on a ground of their own colours. */
export function CommunityAvatar({ info, size, picked }: CommunityAvatarProps) {
  // A community without a handle gets "?" for its letters and its colour.
  const drawn = <Lettered name={info.handle || "?"} size={size} />;
  if (picked) return <Framed size={size}>{<BytesPicture bytes={picked} broken={drawn} />}</Framed>;
  if (!info.avatar) return drawn;
  return <EchoAvatarPhoto address={addresses.avatar(info.id, info.avatar)} size={size} fallback={drawn} />;
}

function Framed({ size, children }: { size: number; children: ReactNode }) {
  return <ScallopFrame size={size}>{children}</ScallopFrame>;
}

function Lettered({ name, size }: { name: string; size: number }) {
  const hue = hueOf(name);
  // The second hue lies 40 degrees on and wraps around: 330 gives 10.
  const background = `linear-gradient(to right, hsl(${hue} 55% 45%), hsl(${(hue + 40) % 360} 60% 35%))`;
  return (
    <Framed size={size}>
      <span className={styles.letters} style={{ background, fontSize: size * 0.36 }} aria-hidden="true">
        {name.slice(0, 2).toUpperCase()}
      </span>
    </Framed>
  );
}

/** Every device computes the same, in signed numbers of 64 bits. */
function hueOf(name: string): number {
  // "ab" gives 97 * 31 + 98 = 3105, and so the hue 225.
  let hash = 0n;
  for (let at = 0; at < name.length; at++) hash = BigInt.asIntN(64, hash * 31n + BigInt(name.charCodeAt(at)));
  // A remainder keeps the sign of the hash, so -30 is lifted to 330.
  return Number(((hash % 360n) + 360n) % 360n);
}
