import { AvatarPack } from "#records/zidure/avatar-pack.ts";
import type { PnPhoto } from "#records/zidure/public-post.ts";
import { ScallopFrame } from "#ui/avatars/scallop.tsx";
import { Text } from "#ui/text/text.tsx";
import { addresses } from "../service/echo-api.ts";
import { EchoAvatarPhoto } from "./echo-avatar-photo.tsx";
import { EchoBadge } from "./echo-badge.tsx";
import styles from "./faces.module.css";
import { glyphPath, markShape } from "./mark-shape.ts";
import { EchoPnAvatar } from "./pack-avatar.tsx";

interface WaveMarkProps {
  /** Four letters and a digit. */
  mark: string;
  size: number;
  /** Shows the letters beside it. */
  letters?: boolean;
  /** A face from the pack in place of the shape. */
  pav?: string | undefined;
  badge?: string | undefined;
  /** The photo that they have in this echo. */
  photo?: PnPhoto | undefined;
}

/** Whoever posts under a mark of their own in one echo, and is nobody elsewhere. */
export function WaveMark({ mark, size, letters = false, pav, badge, photo }: WaveMarkProps) {
  const shape = markShape(mark);
  const drawn = AvatarPack.parse(pav) ? (
    <EchoPnAvatar code={pav} size={size} />
  ) : (
    <ScallopFrame size={size}>
      <span
        className={styles.glyph}
        style={{ background: `color-mix(in srgb, ${shape.colour} 22%, transparent)` }}
        data-testid="wave-mark"
      >
        <svg width={size} height={size} viewBox="0 0 1 1" aria-hidden="true">
          <path d={glyphPath(shape.glyph)} stroke={shape.colour} strokeWidth={Math.max(1.6 / size, 0.08)} />
        </svg>
      </span>
    </ScallopFrame>
  );
  return (
    <span className={styles.mark}>
      {photo ? <EchoAvatarPhoto address={addresses.pnPhoto(photo)} size={size} fallback={drawn} /> : drawn}
      {letters && (
        <Text verbatim className={styles.letters} style={{ fontSize: size * 0.46 }}>
          {shape.letters}
        </Text>
      )}
      <EchoBadge kind={badge} size={size * 0.55} />
    </span>
  );
}
