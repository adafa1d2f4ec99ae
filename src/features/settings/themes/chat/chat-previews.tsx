/*
 * Draws sample chats from the theme in force, so that a change of the skin can be judged before a
 * real chat is opened. One preview shows both sides on the chat backdrop, the other a single
 * bubble with its parts. Both build their bubbles with the same helper, which sets the side's
 * scope around the content.
 */
import type { ReactNode } from "react";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { Text } from "#ui/text/text.tsx";
import { ChatBackdrop, WallpaperPainting } from "#ui/theme/chat-backdrop.tsx";
import type { BubbleSide } from "#ui/theme/chat-skin.ts";
import { BubbleScope, useTheme } from "#ui/theme/themed.tsx";
import { PreviewFrame } from "../editor-parts.tsx";
import styles from "./chat-previews.module.css";

/** A short chat in the look in force. */
export function ChatSkinPreview() {
  return (
    <PreviewFrame className={styles.chat} testId="skin-preview">
      <ChatBackdrop>
        <div className={styles.talk}>
          <SampleBubble side="received">
            <Text>Hi! How do you like it?</Text>
          </SampleBubble>
          <SampleBubble side="sent">
            <Text>Loving this theme</Text>
          </SampleBubble>
          <span className={styles.send}>
            <Icon name="send" size={20} />
          </span>
        </div>
      </ChatBackdrop>
    </PreviewFrame>
  );
}

/** One bubble with each part that can be coloured, but for a card. */
export function BubblePreview({ side }: { side: BubbleSide }) {
  // Pattern and ground come from the resolved theme, so the bubble is seen against the background
  // it will have.
  const { wallpaper, background } = useTheme().chat;
  // Only a sent message has ticks, so they are left out for the received side.
  return (
    <PreviewFrame className={styles.alone} testId={`bubble-preview-${side}`}>
      <WallpaperPainting wallpaper={wallpaper} ground={background} />
      <SampleBubble side={side}>
        <Text className={styles.name}>{side === "sent" ? "You" : ":Mira"}</Text>
        <Text className={styles.quote}>Badminton today?</Text>
        <Text>Yes — 6 pm at the court. Bring the shuttles!</Text>
        <span className={styles.footer}>
          <Text>Today:6:12 PM</Text>
          {side === "sent" && <Icon name="doneAll" size={15} />}
        </span>
      </SampleBubble>
    </PreviewFrame>
  );
}

function SampleBubble({ side, children }: { side: BubbleSide; children: ReactNode }) {
  // The scope has to enclose the bubble and its content, as both are to take the colours of that
  // side. `data-side` tells the stylesheet which side it is.
  return (
    <BubbleScope side={side}>
      <div className={styles.bubble} data-side={side}>
        {children}
      </div>
    </BubbleScope>
  );
}
