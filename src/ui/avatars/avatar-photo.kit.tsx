/*
 * Shows a sealed picture in each fit, and after them a damaged one, where the placeholder stays.
 */
import { Icon } from "../elements/icons/icon.tsx";
import styles from "../kit/kit.module.css";
import { useSealedPictures } from "../kit/sealed-pictures.tsx";
import { AvatarPhoto } from "./avatar-photo.tsx";

const fits = ["cover", "contain", "fill"] as const;

export function AvatarPhotos() {
  const { good, damaged } = useSealedPictures();
  // `AvatarPhoto` needs a path from its first drawing on, so the tiles wait until both are there.
  if (!good || !damaged) return null;
  const placeholder = <Icon name="person" size={48} />;
  return (
    <ul className={styles.tiles}>
      {fits.map((fit) => (
        <li key={fit} style={{ height: 120 }}>
          <AvatarPhoto path={good} fit={fit} placeholder={placeholder} />
        </li>
      ))}
      <li>
        <AvatarPhoto path={damaged} placeholder={placeholder} />
      </li>
    </ul>
  );
}
