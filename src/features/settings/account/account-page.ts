/*
 * Describes the Account settings page as data: a title and an ordered list of rows, two of them
 * whole components and the others plain objects. A row's subtitle, dot, trailing text and
 * visibility are fixed values or functions of the app state, so the page holds no state of its
 * own. A tap hands over to the flow named in run, and the functions at the bottom build those
 * subtitles that depend on the PIN, the website, the linked devices or the accounts present.
 */
import { websiteOf } from "#build";
import type { AppState } from "#core/hall.ts";
import { displayCode } from "#crypto/identity/velmura-code.ts";
import { openDevices } from "#features/devices/screen/open-devices.ts";
import { openOrganisation } from "#features/orgs/screen/open-organisation.ts";
import { showVelmuraCodeSheet } from "#features/people/invites/show-velmura-code.tsx";
import { openLostDeviceCode } from "#features/security/lost/open-lost-device-code.ts";
import { openRotateWords } from "#features/security/new-words/open-rotate-words.ts";
import { runChangePinFlow, runSetPinFlow } from "#features/security/pin/app-pin-flows.tsx";
import { confirmDelete } from "#features/security/relay-account/confirm-delete.ts";
import { openRecoveryCode, openRecoveryPhrase } from "#features/security/words/open-recovery-phrase.ts";
import { verbatim, type Words } from "#ui/language/lang.ts";
import { tr } from "#ui/language/tr.ts";
import type { SettingsPage } from "#ui/settings/frame/rows.ts";
import { HandleSection } from "../profile/handle-section.tsx";
import { showSetAvatarSheet } from "../profile/show-set-avatar.ts";
import { editStatus } from "../profile/veze-sheet.tsx";
import { ConnectionCard } from "./connection-card.tsx";
import { confirmDeleteEverywhere } from "./delete-account.ts";
import { confirmLogOut } from "./log-out.ts";

export const accountPage: SettingsPage = {
  title: "Account",
  rows: [
    ConnectionCard,
    {
      icon: "apartment",
      title: "Organisation",
      // A known name wins over every joining state. Without one, the row says "Joining …" only
      // while beginsFor is set and no finishError has come up; with both set it reads "Could not
      // join".
      subtitle: ({ orgs: { joining, name } }) => {
        if (name) return verbatim(name);
        return joining.beginsFor && !joining.finishError
          ? ["Joining {0} …", joining.beginsFor]
          : "Could not join";
      },
      // A failed joining keeps the row in view even where isWorkAccount is false, or the error and
      // the way to openOrganisation would vanish together.
      shown: ({ orgs }) => orgs.isWorkAccount || orgs.joining.finishError !== undefined,
      // The dot marks two things that need attention: a joining that failed, and a membership that
      // has ended as "offboarded".
      dot: ({ orgs }) => orgs.joining.finishError !== undefined || orgs.membership?.state === "offboarded",
      run: openOrganisation,
      testId: "settings-org",
    },
    {
      icon: "accountCircleOutlined",
      title: "Profile picture",
      subtitle: ({ avatars }) =>
        avatars.hasAvatar
          ? "Shared end-to-end encrypted, quantum-safe, with your :Handles"
          : "Optional — add a photo others see",
      run: showSetAvatarSheet,
    },
    HandleSection,
    {
      icon: "chatBubbleOutline",
      title: "Veze",
      // A status is the user's own text, so it is wrapped in verbatim, while the fallback is one
      // of the app's phrases. An empty status counts as none.
      subtitle: ({ handles }) =>
        handles.myStatus ? verbatim(handles.myStatus) : "A line your :Handles see — optional",
      run: editStatus,
    },
    {
      icon: "key",
      title: tr("recovery_phrase_item"),
      subtitle: tr("recovery_phrase_sub"),
      dot: ({ recovery }) => recovery.phraseNeedsSaving,
      run: openRecoveryPhrase,
    },
    {
      icon: "publishedWithChanges",
      title: "Move to new recovery words",
      subtitle: "If someone may have seen your 12 words",
      // The row exists only while rotationOpen holds, so openRotateWords can't be started from
      // this page at other times.
      shown: ({ devices }) => devices.rotationOpen,
      run: openRotateWords,
      testId: "account-rotate-words",
    },
    {
      icon: "pin",
      title: "Velmura PIN",
      subtitle: pinSubtitle,
      trailing: ({ appLock }) => (appLock.hasAppPin ? "Change" : "Set"),
      // The choice between changing and setting is made at the tap, from the app state of that
      // moment, so it doesn't depend on what the row last showed.
      run: (here) => (here.app.appLock.hasAppPin ? runChangePinFlow(here) : runSetPinFlow(here)),
      testId: "account-velmura-pin",
    },
    {
      icon: "tag",
      title: "Velmura code",
      subtitle: codeSubtitle,
      // The code is undefined until there is one, and displayCode is called only with a real code.
      // The condition in shown hides the row in the meantime.
      trailing: ({ website }) => website.myVelmuraCode && displayCode(website.myVelmuraCode),
      shown: ({ website }) => website.myVelmuraCode !== undefined,
      run: showVelmuraCodeSheet,
      testId: "account-velmura-code",
    },
    {
      icon: "qrCode2",
      title: "Recovery code",
      subtitle: "A printable QR holding your recovery words, locked by a seven-word code key",
      run: openRecoveryCode,
    },
    {
      icon: "phonelinkErase",
      title: "Lost-device code",
      subtitle: "If a phone or computer is lost: it tries to back up, then erases itself, even locked",
      run: openLostDeviceCode,
    },
    { icon: "devices", title: tr("linked_devices"), subtitle: devicesSubtitle, run: openDevices },
    { icon: "logout", title: "Log out", subtitle: logOutSubtitle, run: confirmLogOut },
    {
      icon: "deleteForever",
      danger: true,
      title: tr("delete_identity"),
      subtitle: tr("delete_identity_sub"),
      run: confirmDelete,
    },
    {
      icon: "personOff",
      danger: true,
      title: tr("delete_account_everywhere"),
      subtitle: tr("delete_account_everywhere_sub"),
      run: confirmDeleteEverywhere,
    },
  ],
};

/**
 * Tells three cases apart: no PIN, a PIN of 6 digits, and a PIN of another length. With pinDigits
 * at 4, the subtitle asks for a new PIN while the trailing label still says "Change", since
 * hasAppPin is true.
 */
function pinSubtitle({ appLock, program }: AppState): string {
  const { word } = program.platform.device;
  if (!appLock.hasAppPin) return `Not set · 6 digits of your own, not the ${word}’s passcode`;
  // Only a length of exactly 6 counts as up to date; a longer PIN would get the request to choose
  // again too.
  return appLock.pinDigits === 6
    ? `Set · 6 digits, also asked for on a new ${word}`
    : "PINs are now 6 digits · tap to choose yours";
}

function codeSubtitle({ program, website }: AppState): Words {
  // Gives false while web sign-in is off, and otherwise what websiteOf finds for this build.
  // Either way, a missing site leads to the text that promises no sign-in.
  const site = website.webSignInOn && websiteOf(program.build);
  return site
    ? ["Signs you in to {0} · never a way to find you", site]
    : "Ten characters made from your account ID · never a way to find you";
}

/**
 * Counts only the entries of ownDevices. With 2 of them and a limit of 5 it reads "2 of 5 device
 * slots used"; with none, the limit is offered as "Up to 5 devices".
 */
function devicesSubtitle({ devices: { deviceLimit, ownDevices } }: AppState): string {
  return ownDevices.length > 0
    ? `${ownDevices.length} of ${deviceLimit} device slots used`
    : `Up to ${deviceLimit} devices — a linked device shares this identity`;
}

/**
 * The number of accounts is named from two upwards. With a single account the text suggests adding
 * another instead, and both versions say that the chats stay on the device.
 */
function logOutSubtitle({ accounts, program }: AppState): string {
  const { word } = program.platform.device;
  const count = accounts.accountsOnPhone.length;
  return count > 1
    ? `${count} accounts on this ${word} · your chats stay here, sealed, until you sign back in`
    : `Your chats stay on this ${word}, sealed, until you sign back in — or add another account`;
}
