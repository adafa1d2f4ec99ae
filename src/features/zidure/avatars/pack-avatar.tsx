import { AvatarPack } from "#records/zidure/avatar-pack.ts";
import { ScallopFrame } from "#ui/avatars/scallop.tsx";
import styles from "./faces.module.css";
import * as icons from "./pack-icons.ts";

const drawings: ReadonlyMap<string, string> = new Map(Object.entries(icons));

/** From the top left to the bottom right corner. */
const tones = [
  ["#0b6aef", "#a504ec"],
  ["#00a6c4", "#0b6aef"],
  ["#2e9e5b", "#00bf78"],
  ["#f08a24", "#e94e77"],
  ["#7c4dff", "#e94e9c"],
  ["#d4af37", "#f08a24"],
  ["#445b74", "#1b2838"],
  ["#b8263b", "#7a1b2e"],
  ["#00897b", "#2f8f6b"],
  ["#3f51b5", "#7c4dff"],
  ["#e05c8a", "#f2b01e"],
  ["#6b9e2f", "#b0782a"],
] as const;

/** The ground on which the faces of this tone are drawn. */
export function packGround(tone: number): string {
  return `linear-gradient(135deg, ${tones[tone]?.join()})`;
}

interface EchoPnAvatarProps {
  /** Such as "paw:0". */
  code: string | undefined;
  size: number;
}

/** A face from the pack. Nothing for a code that isn't in it. */
export function EchoPnAvatar({ code, size }: EchoPnAvatarProps) {
  const face = AvatarPack.parse(code);
  const drawing = face && drawings.get(face.glyph);
  if (!drawing) return null;
  const shapes = drawing.slice(drawing.indexOf(">") + 1, drawing.lastIndexOf("<"));
  return (
    <ScallopFrame size={size}>
      <span className={styles.pack} style={{ background: packGround(face.tone) }} data-testid="pack-face">
        <svg
          width={size * 0.6}
          height={size * 0.6}
          viewBox="0 0 24 24"
          aria-hidden="true"
          // biome-ignore lint/security/noDangerouslySetInnerHtml: the drawings are part of the program
          dangerouslySetInnerHTML={{ __html: shapes }}
        />
      </span>
    </ScallopFrame>
  );
}
