/*
 * Describes the page for voice notes, call transcripts and noise in calls. It mixes plain rows
 * with components from the calls feature, which bring their own state and controls.
 */
import { SpeechPack } from "#features/calls/transcripts/speech-pack.tsx";
import {
  TranscriptLanguage,
  TranslateTranscripts,
} from "#features/calls/transcripts/transcript-settings.tsx";
import type { SettingsPage } from "#ui/settings/frame/rows.ts";
import { VoiceCardActionsCard } from "./voice-card-actions-card.tsx";

export const voicePage: SettingsPage = {
  title: "Voice & transcripts",
  rows: [
    {
      icon: "stickyNote2",
      title: "Call notes",
      subtitle: "A text note per call, from the call card and Calls → Records",
      // Call notes are one of the call tools, so they are read and turned by name through the
      // calls' preferences and not as a `setting`.
      isOn: ({ calls }) => calls.preferences.callToolOn("notes"),
      turn: ({ app }, on) => app.calls.preferences.setCallTool("notes", on),
    },
    VoiceCardActionsCard,
    TranscriptLanguage,
    SpeechPack,
    TranslateTranscripts,
    {
      setting: "noiseCancellation",
      icon: "graphicEq",
      title: "Noise cancellation",
      subtitle: "On-device echo + noise suppression during calls",
    },
  ],
};
