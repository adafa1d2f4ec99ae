/*
 * Puts a message's video into the shared player: the message supplies the source, its sealed
 * poster and the page shown on failure, while the remaining props pass straight through. The
 * failure page can save the file to the gallery if the message allows that.
 */
import { type Message, mayTakeOut } from "#records/message.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { SealedImage } from "../pictures/sealed-image.tsx";
import { saveSealedMediaToGallery } from "../saving/media-actions.ts";
import { Broken } from "../viewer/viewer-page.tsx";
import { messageSource } from "./sources.ts";
import styles from "./video-player.module.css";
import { VideoPlayer, type VideoPlayerProps } from "./video-player.tsx";

interface InlineVideoPlayerProps
  extends Pick<VideoPlayerProps, "active" | "showControls" | "onTap" | "onEnded"> {
  message: Message;
}

/** The video of a message, which is here or can be streamed. It loops. */
export function InlineVideoPlayer({ message, ...rest }: InlineVideoPlayerProps) {
  const source = messageSource(useAppState(), message);
  const poster = <SealedImage message={message} fit="contain" />;
  const failed = <Unplayable message={message} />;
  // The key gives each message a player of its own. Without it, a change of message would reuse
  // the mounted player along with the state of the video before.
  return <VideoPlayer key={message.id} source={source} poster={poster} failed={failed} {...rest} />;
}

/** Offers to save a video that can't be played here: another program may know how it is encoded. */
function Unplayable({ message }: { message: Message }) {
  const here = usePlace();
  // The action's `busy` goes to the button below, which shows that saving is under way.
  const save = useAction(() => saveSealedMediaToGallery(here, message));
  return (
    <div className={styles.unplayable}>
      <Broken />
      <Text as="p" className={styles.failure}>
        This video could not be played on this device
      </Text>
      {mayTakeOut(message) && (
        <VelmuraButton label="Save" icon="addPhotoAlternate" busy={save.busy} onPressed={save.run} />
      )}
    </div>
  );
}
