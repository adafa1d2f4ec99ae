import type { SettingsPage } from "../frame/rows.ts";
import { showStorageSheet } from "../storage/storage-sheet.tsx";

export const mediaPage: SettingsPage = {
  title: "Media & Data",
  rows: [
    {
      icon: "storage",
      title: "Storage on this device",
      subtitle: "What the encrypted store and media weigh — and reclaim space",
      run: showStorageSheet,
    },
  ],
};
