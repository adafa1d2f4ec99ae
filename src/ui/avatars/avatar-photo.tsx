import { type ReactNode, useState } from "react";
import { useAppState } from "../app-scope.tsx";
import { useRead } from "../use-read.ts";
import styles from "./avatar-photo.module.css";

interface AvatarPhotoProps {
  /** Where the picture lies on disk. */
  path: string;
  fit?: "contain" | "cover" | "fill";
  /** It is shown as a square of at most 64 pixels. */
  small?: boolean;
  /** Stands in its place until it can be seen. */
  placeholder?: ReactNode;
}

/** The picture of a person or a group. It fills what it lies in. */
export function AvatarPhoto(props: AvatarPhotoProps) {
  return <Photo key={props.path} {...props} />;
}

function Photo({ path, fit = "cover", small = false, placeholder }: AvatarPhotoProps) {
  const { avatarPhotos } = useAppState();
  const [known] = useState(() => avatarPhotos.known(path, small));
  const { value: address = known } = useRead(
    (left) => avatarPhotos.addressOf(path, left, small),
    [avatarPhotos, path, small],
  );
  const [seen, setSeen] = useState(known !== undefined);
  return (
    <>
      {!seen && placeholder}
      {address && (
        <img
          className={styles.photo}
          src={address}
          alt=""
          draggable={false}
          hidden={!seen}
          style={{ objectFit: fit }}
          onLoad={() => setSeen(true)}
          onError={() => setSeen(false)}
        />
      )}
    </>
  );
}
