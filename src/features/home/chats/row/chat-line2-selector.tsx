/*
 * Offers the two values of the "chatLine2" setting as a radio group, reading and writing it
 * through one hook.
 */
import { SettingsRadioGroup } from "#ui/settings/settings-rows.tsx";
import { useSetting } from "#ui/use-setting.ts";

/**
 * `as const` keeps each value a literal type. The rows compare the setting with "lastSeen", so
 * that spelling has to match.
 */
const choices = [
  { value: "message", label: "Last message", icon: "chatBubble" },
  { value: "lastSeen", label: "Last seen", icon: "visibility" },
] as const;

/** The setting for what a chat's row says below the name. */
export function ChatLine2Selector() {
  const [line2, choose] = useSetting("chatLine2");
  return (
    <SettingsRadioGroup
      testId="chat-line2-setting"
      icon="notes"
      title="Under each name in Chats"
      subtitle="What the second line of every chat shows"
      choices={choices}
      value={line2}
      onChanged={choose}
    />
  );
}
