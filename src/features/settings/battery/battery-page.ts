/*
 * Describes the battery settings page as data: the live battery row, then the switch bound to the
 * lowPower setting.
 */
import { noTranscripts } from "#features/calls/transcripts/no-transcripts.ts";
import type { SettingsPage } from "#ui/settings/frame/rows.ts";
import { BatteryRow } from "./battery-row.tsx";

export const batteryPage: SettingsPage = {
  title: "Battery & performance",
  rows: [
    BatteryRow,
    {
      setting: "lowPower",
      icon: "energySavingsLeaf",
      title: "Battery saver",
      // Follows the saver of the operating system, not the user's own switch. Before any facts are
      // read, the ordinary text is shown.
      subtitle: ({ power }) =>
        power.powerInfo?.saver
          ? "On with the OS power saver — backdrop and call-card motion frozen, no auto-transcription"
          : "Freeze backdrop and call-card motion; skip auto-transcription after calls",
      note: noTranscripts,
    },
  ],
};
