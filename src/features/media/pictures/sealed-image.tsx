import type { ReactNode } from "react";
import type { Message } from "#records/message.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { BytesPicture, type BytesPictureProps } from "#ui/elements/bytes-picture.tsx";
import { useRead } from "#ui/use-read.ts";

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
export function SealedImage(props: SealedImageProps) {
  // The picture of the message before would show for a moment, and might be one that is hidden.
  return <Opened key={props.message.id} {...props} />;
}

function Opened({ message, decodeWidth, placeholder, fallback, ...rest }: SealedImageProps) {
  const { posters, thumbs } = useAppState().media;
  const version = useApp(() => {
    const written = message.mediaKind === "video" && posters.written;
    return [message.mediaPath, message.mediaKey, written].join();
  });
  // An answer without a picture is one too: its fallback stays while the next is on its way, as after each new poster.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a message is changed in place, and `version` says when
  const { busy, value: opened } = useRead(
    async (unwanted) => ({ picture: await thumbs.pictureOf(message, decodeWidth, unwanted) }),
    [decodeWidth, message, thumbs, version],
  );
  if (!opened && busy) return placeholder;
  return opened?.picture ? <BytesPicture bytes={opened.picture} broken={fallback} {...rest} /> : fallback;
}
