import type { Message } from "#records/message.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { SealedImage } from "../pictures/sealed-image.tsx";
import { messageSource } from "./sources.ts";
import { VideoPlayer, type VideoPlayerProps } from "./video-player.tsx";

interface InlineVideoPlayerProps
  extends Pick<VideoPlayerProps, "active" | "showControls" | "onTap" | "onEnded"> {
  message: Message;
}

/** The video of a message, which is here or can be streamed. It loops. */
export function InlineVideoPlayer({ message, ...rest }: InlineVideoPlayerProps) {
  const source = messageSource(useAppState(), message);
  const poster = <SealedImage message={message} fit="contain" />;
  return <VideoPlayer key={message.id} source={source} poster={poster} {...rest} />;
}
