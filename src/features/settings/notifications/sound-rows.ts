/*
 * Describes the rows for the ringtone, the caller tune and the notification sound. Each shows the
 * present choice in its subtitle, opens the same picker with that choice marked as current, and
 * hands what is chosen to the setter of the feature that owns it: the calls' preferences for the
 * first two, the media's sounds for the last.
 */
import { showSoundPicker } from "#features/media/sounds/sound-picker.ts";
import { SoundChoice } from "#features/notifications/sound-choice.ts";
import type { SettingsRow } from "#ui/settings/frame/rows.ts";

export const soundRows: readonly SettingsRow[] = [
  {
    icon: "musicNote",
    title: "Ringtone",
    // The second argument is the wording that suits a ringtone when the device's own is meant.
    subtitle: ({ calls }) => SoundChoice.label(calls.preferences.ringtone, "This device’s ringtone"),
    testId: "sound-ringtone",
    // The current choice is read at the tap, not when this table is built, so the picker starts
    // from what holds then.
    run: (here) =>
      showSoundPicker(here, {
        kind: "ringtone",
        current: here.app.calls.preferences.ringtone,
        subtitle:
          "For every call. A :Handle can have its own tune — tap the name above the chat, then Ringtone.",
        onChosen: (choice) => here.app.calls.preferences.setRingtone(choice),
      }),
  },
  {
    icon: "ringVolume",
    title: "My caller tune",
    // The caller tune may be unset. The subtitle then says so in words, and the picker below gets
    // "default" in its place.
    subtitle: ({ calls: { preferences } }) =>
      preferences.myCallerTune ? SoundChoice.label(preferences.myCallerTune) : "Standard ringback",
    testId: "sound-caller-tune",
    run: (here) =>
      showSoundPicker(here, {
        kind: "callerTune",
        current: here.app.calls.preferences.myCallerTune ?? "default",
        subtitle:
          "What your contacts hear while your computer rings for their call, in place of the ringing tone.",
        onChosen: (choice) => here.app.calls.preferences.setMyCallerTune(choice),
      }),
  },
  {
    icon: "notificationsActive",
    title: "Notification sound",
    subtitle: ({ media }) => SoundChoice.notifyLabel(media.sounds.notifySound),
    testId: "sound-notify",
    run: (here) =>
      showSoundPicker(here, {
        kind: "notification",
        current: here.app.media.sounds.notifySound,
        subtitle: "For new messages, while Velmura is closed or in the background.",
        onChosen: (choice) => here.app.media.sounds.setNotifySound(choice),
      }),
  },
];
