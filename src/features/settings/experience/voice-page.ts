import type { SettingsPage } from "../frame/rows.ts";
import { VoiceCardActionsCard } from "./voice-card-actions-card.tsx";

export const voicePage: SettingsPage = {
  title: "Voice & transcripts",
  rows: [
    VoiceCardActionsCard,
    {
      setting: "noiseCancellation",
      icon: "graphicEq",
      title: "Noise cancellation",
      subtitle: "On-device echo + noise suppression during calls",
    },
  ],
};
