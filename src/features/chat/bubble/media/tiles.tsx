import { type CSSProperties, useEffect, useState } from "react";
import { SealedImage } from "#features/media/pictures/sealed-image.tsx";
import { SafetyVeil, useVeil } from "#features/safety/safety-veil.tsx";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { useApp } from "#ui/app-scope.tsx";
import type { Size } from "#ui/elements/bytes-picture.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useChatPlace } from "../../visit-scope.tsx";
import { PendingOrGone } from "./file-card.tsx";
import { canOpen, fetchMedia, openMedia } from "./open-media.ts";
import styles from "./tiles.module.css";

export interface Item {
  conversation: Conversation;
  message: Message;
}

/** Remembered, so that a row which is drawn again has its height before its picture is there. */
const sizes = new WeakMap<Message, Size>();

/** A photo or a video by itself: as wide as its bubble, and as high as its proportions ask, within bounds. */
export function MediaThumb({ conversation, message }: Item) {
  const [size, setSize] = useState(sizes.get(message));
  const measured = (size: Size) => {
    sizes.set(message, size);
    setSize(size);
  };
  return (
    <Tile
      conversation={conversation}
      message={message}
      className={size ? styles.measured : styles.unmeasured}
      style={size && { aspectRatio: size.width / size.height }}
      decodeWidth={660}
      onSize={measured}
    />
  );
}

interface TileProps extends Item {
  decodeWidth: number;
  className?: string | undefined;
  style?: CSSProperties | undefined;
  onSize?: (size: Size) => void;
  /** One of an album: its marks are smaller, and a tap anywhere on it fetches what is held or gone. */
  compact?: boolean;
  /** How many items of its album have no tile. It says so in place of its mark, and leads to them. */
  more?: number;
}

/** The picture or the poster of a message, with the mark of its state. */
export function Tile({
  conversation,
  message,
  decodeWidth,
  className = "",
  style,
  onSize,
  compact = false,
  more = 0,
}: TileProps) {
  const here = useChatPlace();
  const lang = useLang();
  const { isSealed, opens, progress, state } = useApp((app) => ({
    isSealed: message.mediaKey !== undefined,
    state: app.media.downloads.stateOf(message),
    progress: app.media.transfers.progressOf(message),
    opens: canOpen(app, message),
  }));
  const { veil, onShow } = useVeil(message, conversation.contact.accountId);
  const isLocal = state === "local";
  // What isn't here yet has its mark where the cover would stand. The pager covers it when it is streamed.
  const isCovered = veil === "sensitive" && isLocal;
  const isVideo = message.mediaKind === "video";
  useEffect(() => {
    if (isVideo && isLocal && isSealed) here.app.media.posters.ensureVideoPoster(message);
  }, [here, isLocal, isSealed, isVideo, message]);

  // Only the pager leads on to the items without a tile, and only it covers a video that is still to be checked.
  const alone = compact && isLocal && more === 0 && veil === "none";
  const open = () => openMedia(here, conversation, message, alone);
  const fetchIt = () => fetchMedia(here, conversation, message);
  const broken = <Icon name="brokenImage" label={lang.tx("Could not open this item.")} />;
  return (
    <div
      className={`${styles.tile} ${className}`}
      style={style}
      data-video={isVideo}
      data-compact={compact}
      data-testid={`media-${message.id}`}
    >
      {(isVideo || isLocal) && (
        <SafetyVeil
          veil={veil}
          onShow={onShow}
          compact={compact}
          bare={!isLocal}
          testId={`veil-${message.id}`}
        >
          <SealedImage
            message={message}
            decodeWidth={decodeWidth}
            onSize={onSize}
            fallback={!isVideo && broken}
          />
        </SafetyVeil>
      )}
      {opens && !isCovered && (
        <button
          type="button"
          className={styles.open}
          aria-label={lang.tx(isVideo ? "Play video" : "Open photo")}
          onClick={open}
        />
      )}
      {!opens && more > 0 && state !== "coming" && (
        <button
          type="button"
          className={styles.open}
          aria-label={lang.tx("Tap to download")}
          onClick={fetchIt}
        />
      )}
      {!isLocal && more === 0 && (
        <span className={styles.mark}>
          <PendingOrGone state={state} size={message.mediaSize} onFetch={fetchIt} />
        </span>
      )}
      {isLocal && isVideo && more === 0 && !isCovered && (
        <span className={styles.play}>
          <Icon name="playArrow" size={0.6 * (compact ? 34 : 54)} />
        </span>
      )}
      {progress !== undefined && (
        <Text verbatim className={styles.progress}>{`${Math.floor(progress * 100)}%`}</Text>
      )}
      {more > 0 && <More count={more} small={isCovered} />}
    </div>
  );
}

/** How many items have no tile: over the last one, or small in its corner where something else covers it. */
export function More({ count, small = false }: { count: number; small?: boolean }) {
  return <Text verbatim className={small ? styles.moreSmall : styles.more}>{`+${count}`}</Text>;
}

export function Sticker({ conversation, message }: Item) {
  const here = useChatPlace();
  const state = useApp(({ media }) => media.downloads.stateOf(message));
  return (
    <figure className={styles.sticker} data-state={state} aria-label={useLang().tx("Sticker")}>
      {state === "local" ? (
        <SealedImage
          message={message}
          fit="contain"
          decodeWidth={512}
          fallback={<Icon name="autoAwesome" size={34} />}
        />
      ) : (
        <PendingOrGone
          state={state}
          size={message.mediaSize}
          onFetch={() => fetchMedia(here, conversation, message)}
        />
      )}
    </figure>
  );
}
