/*
 * Describes the security page as data for the settings frame. Some rows just name a stored
 * setting; others give their own state and switch function, because the change has to go through a
 * service; the rest run something when tapped. The app lock card stands in the list as a component
 * of its own, and the recovery rows are spread in after a gap, so they keep their order from their
 * own module.
 */
import { needsModel } from "#features/safety/needs-model.ts";
import { AppLockCard } from "#features/security/lock/app-lock-card.tsx";
import { tr } from "#ui/language/tr.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { SettingsPage } from "#ui/settings/frame/rows.ts";
import { showPqSheet } from "./post-quantum-sheet.tsx";
import { protectionSummary } from "./protection-summary.ts";
import { recoveryRows } from "./recovery-rows.ts";

/**
 * Imported through a function, so the screen's code need not come with the page that lists it.
 */
const DuressScreen = lazyView(() => import("#features/security/quiet/duress-screen.tsx"), "DuressScreen");

export const securityPage: SettingsPage = {
  title: "Security",
  rows: [
    {
      icon: "screenshot",
      title: tr("screenshot_protection"),
      // The coverage is asked for each time the subtitle is worked out, so it follows chats that
      // were set by hand. The default is passed separately, since it also speaks for chats that
      // don't exist yet.
      subtitle: ({ protection, settings }) =>
        protectionSummary(protection.coverage(), settings.protectDefault),
      note: "This asks the other side. On this computer, a browser can’t block screenshots.",
      isOn: ({ settings }) => settings.protectDefault,
      // Goes through the protection service and not just the stored default that the switch shows,
      // because the chats already there have to follow as well.
      turn: ({ app }, on) => app.protection.setProtectAll(on),
    },
    {
      setting: "switcherPrivacy",
      icon: "centerFocusStrong",
      title: "Hide in app switcher",
      subtitle: "Blanks the app switcher preview. Screenshots of the open app still work.",
      note: "Covers your chats while another window is in front.",
    },
    {
      icon: "shieldOutlined",
      title: "Post-quantum protection",
      subtitle: "ML-KEM-1024 · KEM ratchet · ML-DSA-65 · sealed sender — tap to see this device's self-test",
      run: showPqSheet,
    },
    {
      setting: "safetyReceiverBlur",
      icon: "shield",
      title: "Warn me about abusive messages",
      subtitle: "Flagged messages blur until you choose to view them. Checked on this device only.",
    },
    {
      setting: "safetySenderNudge",
      icon: "favorite",
      title: "Think-twice before sending",
      // Without the media pack the text promises only the check of words, and ends in a colon that
      // the note below carries on from.
      subtitle: ({ program }) =>
        program.mediaGuard.pack
          ? "A gentle check before words that may come across as hurtful, or a photo or video that may be explicit, go out."
          : "A gentle check before words that may come across as hurtful go out. For photos and videos:",
      note: (app) => needsModel(app),
    },
    {
      icon: "visibilityOff",
      title: "Blur sensitive photos and videos",
      subtitle: (app) =>
        needsModel(
          app,
          "Photos and videos that may be explicit blur until you choose to view them. Checked on this device only.",
        ),
      // The switch shows the stored setting, while turning it goes through the safety verdicts.
      // Writing the setting directly would pass them by.
      isOn: ({ settings }) => settings.safetyMediaBlur,
      turn: ({ app }, on) => app.safety.verdicts.setSafetyMediaBlur(on),
    },
    {
      setting: "confirmDeletes",
      icon: "deleteOutline",
      title: "Ask to confirm before delete",
      subtitle:
        "Delete for me gives you a moment to Undo; other deletes cannot be undone, though a backup made earlier may still hold them. This device only.",
    },
    {
      icon: "visibilityOff",
      title: "Quiet switch",
      subtitle: "A separate way in that opens only the conversations you choose",
      // Opens on the layer this row is in and hands the page's answer back to whoever ran the row.
      run: (here) => here.app.pages.open(DuressScreen, {}, { layer: here.layer, isUnlogged: true }).answer,
    },
    AppLockCard,
    "gap",
    ...recoveryRows,
  ],
};
