/*
 * Describes the Media & Data page: how photos are sent, whether media is fetched on mobile data,
 * and the way to the storage sheet. The subtitles of the two switches are functions of the
 * settings, so they tell what the present choice means.
 */
import type { SettingsPage } from "#ui/settings/frame/rows.ts";
import { showStorageSheet } from "../storage/storage-sheet.tsx";

export const mediaPage: SettingsPage = {
  title: "Media & Data",
  rows: [
    {
      setting: "sendFullQuality",
      icon: "hd",
      title: "Send photos at full quality",
      subtitle: ({ settings }) =>
        settings.sendFullQuality
          ? "On, photos go as you picked them, up to the size below. Off resizes and re-compresses them for smaller sends."
          : "Off, photos are resized and re-compressed before they are sealed — smaller sends, and smaller downloads for whoever receives them.",
      note: "At full quality, a photo keeps up to 2048 pixels on its longer side.",
    },
    {
      // Read from the settings but turned through `media.link`, so the change goes by way of the
      // part that handles media and not straight into the setting.
      isOn: ({ settings }) => settings.autoDownloadCellular,
      turn: ({ app }, on) => app.media.link.setAutoDownloadCellular(on),
      icon: "signalCellularAlt",
      title: "Download media on mobile data",
      subtitle: ({ settings }) =>
        settings.autoDownloadCellular
          ? "Photos, videos and files arrive on any connection"
          : "Photos, videos and files wait for Wi-Fi — tap one to get it now. Voice notes always arrive.",
    },
    {
      icon: "storage",
      title: "Storage on this device",
      subtitle: "What the encrypted store and media weigh — and reclaim space",
      run: showStorageSheet,
    },
  ],
};
