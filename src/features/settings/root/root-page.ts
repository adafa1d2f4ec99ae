/*
 * Describes the root of the settings as data: a title and an ordered list of rows for the settings
 * frame to draw. A row either names a page to lead to or, like the Zidure one, runs a function.
 * Where a subtitle, a dot or a row's visibility is a function, it works from the app state handed
 * to it, so the same list serves different accounts and moments.
 */
import { openEchoesSettings } from "#features/zidure/settings/open-echoes-settings.ts";
import { tr } from "#ui/language/tr.ts";
import type { SettingsPage } from "#ui/settings/frame/rows.ts";
import { AboutLogo } from "../about/about-logo.tsx";
import { aboutPage } from "../about/about-page.ts";
import { accountPage } from "../account/account-page.ts";
import { experiencePage } from "../experience/experience-page.ts";
import { notificationsPage } from "../notifications/notifications-page.ts";
import { privacyPage } from "../privacy/privacy-page.ts";
import { securityPage } from "../security/security-page.ts";
import { backupPage } from "../storage/backup-page.ts";

export const rootPage: SettingsPage = {
  title: tr("nav_settings"),
  rows: [
    {
      page: accountPage,
      icon: "person",
      // The warning takes the place of the usual summary while the words are unsaved, on the same
      // flag as the dot below and the phrase card.
      subtitle: ({ recovery }) =>
        recovery.phraseNeedsSaving
          ? "Your recovery words are not saved yet"
          : "Profile picture, :Handle, Veze, recovery, linked devices, relay",
      dot: ({ recovery }) => recovery.phraseNeedsSaving,
    },
    {
      page: experiencePage,
      icon: "tune",
      subtitle: "Language, appearance, quick actions, media quality and data",
    },
    {
      page: notificationsPage,
      icon: "notifications",
      subtitle: "Delivery health, alerts, and what a notification may reveal",
    },
    {
      page: backupPage,
      icon: "cloudSync",
      subtitle: "Encrypted backups, restore, storage on this device",
      dot: ({ recovery }) => recovery.backupsNeedCare,
    },
    {
      page: privacyPage,
      icon: "visibilityOff",
      subtitle: "What we know, who sees you online, link previews, discovery, calls",
    },
    {
      title: "Zidure",
      icon: "graphicEq",
      subtitle: "Followers lists, message requests, community posts, muted, search",
      // A work account doesn't get this row at all.
      shown: ({ orgs }) => !orgs.isWorkAccount,
      run: openEchoesSettings,
      testId: "echoes-settings-door",
    },
    {
      page: securityPage,
      icon: "shield",
      subtitle: "App Lock, quiet switch, post-quantum, protected chats, safety",
      dot: ({ recovery }) => recovery.pieces.areTooFew,
    },
    {
      page: aboutPage,
      icon: "info",
      Leading: AboutLogo,
      // Undefined means that no update is waiting. A pending build of 412 would read "Build 412 is
      // ready to install".
      subtitle: ({ program: { updates } }) =>
        updates.pending === undefined
          ? "Version, updates, diagnostics, support, legal"
          : `Build ${updates.pending} is ready to install`,
      // Makes the same comparison as the subtitle, so the dot and the text can't disagree.
      dot: ({ program }) => program.updates.pending !== undefined,
    },
  ],
};
