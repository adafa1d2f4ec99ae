import { type ReactNode, useCallback, useEffect, useState } from "react";
import { useAppState } from "../app-scope.tsx";
import { BytesPicture } from "../elements/bytes-picture.tsx";
import styles from "./chat-backdrop.module.css";
import { type Paint, Painting } from "./painting.tsx";
import { useTheme } from "./themed.tsx";
import { paintWallpaper, type WallpaperPaint } from "./wallpapers.ts";

interface ChatBackdropProps {
  /** The one that was chosen for this chat alone. */
  picture?: Uint8Array<ArrayBuffer> | undefined;
  children: ReactNode;
}

/** The ground of a chat: its own picture, the user's picture for all chats, or a wallpaper. */
export function ChatBackdrop({ picture, children }: ChatBackdropProps) {
  const { tokens, chat } = useTheme();
  const [missing, setMissing] = useState<string>();
  const image = chat.image === missing ? undefined : chat.image;
  return (
    <div className={styles.backdrop}>
      <WallpaperPainting
        wallpaper={picture ? "none" : chat.wallpaper}
        ground={picture ? tokens.palette.chatBg : chat.background}
      />
      {picture && (
        <div className={styles.picture}>
          <BytesPicture bytes={picture} testId="chat-picture" />
        </div>
      )}
      {!picture && image && <PictureAt path={image} onMissing={setMissing} />}
      <div className={styles.content}>{children}</div>
    </div>
  );
}

interface WallpaperPaintingProps extends Omit<WallpaperPaint, "opacity"> {
  /** Small samples show their pattern more strongly than a chat does. */
  opacity?: number;
}

/** A pattern on its ground, filling what it lies in. */
export function WallpaperPainting({ wallpaper, ground, opacity = 0.07 }: WallpaperPaintingProps) {
  const paint = useCallback<Paint>(
    (pen, width, height) => paintWallpaper(pen, { wallpaper, ground, opacity }, width, height),
    [wallpaper, ground, opacity],
  );
  return <Painting paint={paint} />;
}

function PictureAt({ path, onMissing }: { path: string; onMissing: (path: string) => void }) {
  const { storage } = useAppState();
  const [address, setAddress] = useState<string>();
  useEffect(() => {
    const type = path.slice(path.lastIndexOf(".") + 1).replace("jpg", "jpeg");
    storage.addressOf(path, `image/${type}`).then(setAddress, () => onMissing(path));
  }, [storage, path, onMissing]);
  return <img className={styles.picture} src={address} alt="" onError={() => onMissing(path)} />;
}
