/*
 * Lays out the launch art, the logo at five sizes, the tagline, the badge and every mascot picture
 * on one sheet. The pictures come from mascotMoods, so a mood added there shows up here too, with
 * its name as the text that stands in for the picture.
 */
import styles from "./brand.kit.module.css";
import { LaunchArt } from "./launch-art.tsx";
import { mascotAsset, mascotMoods, stickerAddress } from "./mascot.ts";
import { SecureBadge } from "./secure-badge.tsx";
import { VelmuraTagline } from "./tagline.tsx";
import { VelmuraLogo } from "./velmura-logo.tsx";

export function Brand() {
  return (
    <div className={styles.brand}>
      <LaunchArt />
      <div className={styles.marks}>
        {[96, 72, 44, 24, 16].map((size) => (
          <VelmuraLogo key={size} size={size} />
        ))}
      </div>
      <div>
        <VelmuraTagline size={15} />
        <SecureBadge text="End-to-end encrypted call" />
      </div>
      <div className={styles.moods}>
        {mascotMoods.map((mood) => (
          <img key={mood} src={stickerAddress(mascotAsset(mood))} alt={mood} />
        ))}
      </div>
    </div>
  );
}
