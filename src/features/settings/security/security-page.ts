import { AppLockCard } from "#features/security/lock/app-lock-card.tsx";
import type { SettingsPage } from "../frame/rows.ts";

export const securityPage: SettingsPage = {
  title: "Security",
  rows: [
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
