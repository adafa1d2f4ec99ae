import { AppLockCard } from "#features/security/lock/app-lock-card.tsx";
import { tr } from "#ui/language/tr.ts";
import type { SettingsPage } from "../frame/rows.ts";
import { showPqSheet } from "./post-quantum-sheet.tsx";
import { protectionSummary } from "./protection-summary.ts";

export const securityPage: SettingsPage = {
  title: "Security",
  rows: [
    {
      icon: "screenshot",
      title: tr("screenshot_protection"),
      subtitle: ({ protection, settings }) =>
        protectionSummary(protection.coverage(), settings.protectDefault),
      isOn: ({ settings }) => settings.protectDefault,
      turn: ({ app }, on) => app.protection.setProtectAll(on),
    },
    {
      icon: "shieldOutlined",
      title: "Post-quantum protection",
      subtitle: "ML-KEM-1024 · KEM ratchet · ML-DSA-65 · sealed sender — tap to see this device's self-test",
      run: showPqSheet,
    },
    {
      setting: "confirmDeletes",
      icon: "deleteOutline",
      title: "Ask to confirm before delete",
      subtitle:
        "Delete for me gives you a moment to Undo; other deletes cannot be undone, though a backup made earlier may still hold them. This device only.",
    },
    AppLockCard,
  ],
};
