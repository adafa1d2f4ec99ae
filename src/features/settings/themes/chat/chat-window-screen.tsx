/*
 * Puts together the settings screen for chats: a preview on top, then rows for both bubbles,
 * background, buttons and wallpaper, and a reset at the end. The screen stores the background and
 * button colours itself, while the bubble and wallpaper rows look after their own sheets and
 * changes.
 */
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { isPlain, plainChats, withChoices } from "#ui/theme/chat-skin.ts";
import { useTheme } from "#ui/theme/themed.tsx";
import { SwatchRow } from "../colours/swatch-row.tsx";
import { EditorHeading, ResetButton } from "../editor-parts.tsx";
import { useChatSkin } from "../use-skins.ts";
import { BubbleRow } from "./bubble-editor.tsx";
import { ChatSkinPreview } from "./chat-previews.tsx";
import { WallpaperRow } from "./wallpaper-choice.tsx";

/** The look of all chats: their bubbles, their ground and the button that sends. */
export function ChatWindowThemeScreen() {
  const [skin, change] = useChatSkin();
  // The swatch rows need the palette's own colours, not those in force, to show what the user gets
  // back by dropping a choice.
  const { palette } = useTheme().tokens;
  // The reset has no action while the skin is already plain. Otherwise it ignores the present skin
  // and replaces all of it, bubbles and wallpaper included.
  return (
    <SettingsFrame title="Chat window">
      <ChatSkinPreview />
      <EditorHeading
        title="Make it yours"
        note="Tap a swatch to choose a colour. Text on it is chosen for you, so a message can never disappear into its bubble."
      />
      <ListPanel>
        <BubbleRow side="sent" />
        <BubbleRow side="received" />
        <SwatchRow
          label="Chat background"
          icon="wallpaper"
          code={skin.background}
          themeColour={palette.chatBg}
          onPick={(background) => change((now) => withChoices(now, { background }))}
        />
        <SwatchRow
          label="Buttons"
          icon="smartButton"
          code={skin.button}
          themeColour={palette.brand}
          onPick={(button) => change((now) => withChoices(now, { button }))}
        />
        <WallpaperRow />
      </ListPanel>
      <ResetButton
        label="Back to the theme's own chat"
        onPressed={isPlain(skin) ? undefined : () => change(() => plainChats)}
        testId="chat-skin-reset"
      />
    </SettingsFrame>
  );
}
