import { type ReactNode, useCallback } from "react";
import { admitPicture, type Picture } from "#records/media/picture.ts";
import { useAppState } from "../app-scope.tsx";
import { BytesPicture } from "../elements/bytes-picture.tsx";
import { useRead } from "../use-read.ts";
import styles from "./chat-backdrop.module.css";
import type { SealedPicture } from "./chat-skin.ts";
import { type Paint, Painting } from "./painting.tsx";
import { useTheme } from "./themed.tsx";
import { paintWallpaper, type WallpaperPaint } from "./wallpapers.ts";

interface ChatBackdropProps {
  /** The one that was chosen for this chat alone. */
  picture?: Picture | undefined;
  children: ReactNode;
}

/** The ground of a chat: its own picture, the user's picture for all chats, or a wallpaper. */
export function ChatBackdrop({ picture, children }: ChatBackdropProps) {
  const { tokens, chat } = useTheme();
  const forAllChats = useSealedPicture(picture ? undefined : chat.image);
  const shown = picture ?? forAllChats;
  return (
    <div className={styles.backdrop}>
      <WallpaperPainting
        wallpaper={picture ? "none" : chat.wallpaper}
        ground={picture ? tokens.palette.chatBg : chat.background}
      />
      {shown && (
        <div className={styles.picture}>
          <BytesPicture bytes={shown} testId="chat-picture" />
        </div>
      )}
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

/** The bytes of a sealed picture once they are read. A picture whose file is gone has none. */
export function useSealedPicture(picture: SealedPicture | undefined): Picture | undefined {
  const { storage } = useAppState();
  const { value: bytes } = useRead(
    async () => picture && admitPicture(await storage.readSealed(picture.path, picture.key), "wallpaper"),
    [storage, picture],
  );
  return picture && bytes;
}
