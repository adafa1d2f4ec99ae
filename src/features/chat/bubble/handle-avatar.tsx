import { useApp } from "#ui/app-scope.tsx";
import { AvatarPhoto } from "#ui/avatars/avatar-photo.tsx";
import styles from "./handle-avatar.module.css";

interface HandleAvatarProps {
  account: string | undefined;
  label: string;
  size: number;
}

/** The small avatar before a name. CSS draws its letter, so that it isn't copied along with the text. */
export function HandleAvatar({ account, label, size }: HandleAvatarProps) {
  const path = useApp(({ avatars }) => avatars.pathOf(account));
  const [initial = "?"] = label.replaceAll(":", "").trim();
  return (
    <span
      className={styles.avatar}
      style={{ width: size, height: size, fontSize: size * 0.55 }}
      data-initial={initial.toUpperCase()}
      aria-hidden="true"
    >
      {path && <AvatarPhoto path={path} small />}
    </span>
  );
}
