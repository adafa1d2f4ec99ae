/*
 * Shows a switch for each quick action under a voice note. The switches go by prefixed ids and
 * `cardPrefs` by bare actions, so `voiceAction` translates on the way in and out. What is on is
 * read through `useApp`, and a change goes through `attempt` to `cardPrefs`.
 */
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { type SettingsToggle, SettingsToggleGroup } from "#ui/settings/settings-rows.tsx";
import { type VoiceCardAction, voiceCardActions } from "../card-prefs.ts";

type ToggleId = `voice-${VoiceCardAction}`;

/**
 * The type checks the ids but not that the list is complete: a new action gets no switch until it
 * is added here.
 */
const toggles: readonly SettingsToggle<ToggleId>[] = [
  { id: "voice-rename", label: "Rename", icon: "driveFileRenameOutline" },
  { id: "voice-forward", label: "Forward", icon: "forward" },
  { id: "voice-share", label: "Share", icon: "share" },
  { id: "voice-delete", label: "Delete", icon: "deleteOutline" },
];

/**
 * "voice-share" becomes "share". The cast holds because `ToggleId` is built from the same prefix.
 */
const voiceAction = (id: ToggleId) => id.slice("voice-".length) as VoiceCardAction;

export function VoiceCardActionsCard() {
  const here = usePlace();
  const shown = useApp(({ cardPrefs }) => voiceCardActions.filter((action) => cardPrefs.shows(action)));
  return (
    <SettingsToggleGroup
      testId="voice-card-actions"
      icon="mic"
      title="Voice card actions"
      subtitle="The quick actions under each voice note in Data → Voice. Off hides the icon from the card; nothing else changes."
      toggles={toggles}
      isOn={(id) => shown.includes(voiceAction(id))}
      onChanged={(id, on) => attempt(here, () => here.app.cardPrefs.setShows(voiceAction(id), on))}
    />
  );
}
