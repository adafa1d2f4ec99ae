import { type ReactNode, useEffect, useState } from "react";
import { logError } from "#platform/log-error.ts";
import type { Picture } from "#records/media/picture.ts";
import type { Message } from "#records/message.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { BytesPicture, type BytesPictureProps } from "#ui/elements/bytes-picture.tsx";

interface SealedImageProps extends Pick<BytesPictureProps, "fit" | "onSize" | "testId"> {
  /** Of a video, its poster is shown. */
  message: Message;
  /** In pixels. Without it, the picture is decoded at its full size. */
  decodeWidth?: number;
  /** Shown while the file is being opened. */
  placeholder?: ReactNode;
  /** Shown when it can't be opened or decoded. */
  fallback?: ReactNode;
}

/** A picture that lies sealed on the disk, opened in memory only. It fills what it lies in. */
export function SealedImage({ message, decodeWidth, placeholder, fallback, ...rest }: SealedImageProps) {
  const { log, media } = useAppState();
  const version = useApp(() => {
    const posters = message.mediaKind === "video" && media.posters.written;
    return [message.mediaPath, message.mediaKey, posters].join();
  });
  const [opened, setOpened] = useState<{ of: Message; picture: Picture | undefined }>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: a message is changed in place, and `version` says when
  useEffect(() => {
    const over = new AbortController();
    const show = (picture?: Picture) => over.signal.aborted || setOpened({ of: message, picture });
    media.thumbs.pictureOf(message, decodeWidth, over.signal).then(show, (error) => {
      logError(log, "picture_open_fail", error);
      show();
    });
    return () => over.abort();
  }, [decodeWidth, log, media, message, version]);
  if (opened?.of !== message) return placeholder;
  return opened.picture ? <BytesPicture bytes={opened.picture} broken={fallback} {...rest} /> : fallback;
}
