/*
 * Describes the About page of the settings as data: a title, and rows in the order in which they
 * are listed. A row's `run` gets the place it was tapped in and opens a screen, a sheet or a flow
 * from there. Texts, visibility and the dot are functions of the app's state where they depend on
 * it. `VersionRow` stands in the list as a component of its own, and its taps turn on the setting
 * that lets the testing tools row show. The helpers at the end make the lines about the build and
 * its updates.
 */
import { attestationLine, type Build, buildLabelOf, webHostOf, websiteOf } from "#build";
import type { AppState } from "#core/hall.ts";
import { showReviewSheet, showSupportTicketSheet } from "#features/help/board/show-board-screens.ts";
import { showLegal } from "#features/legal/show-legal.ts";
import { showLicences } from "#features/legal/show-licences.ts";
import { EulaScreen } from "#features/security/onboarding/eula-screen.tsx";
import { runUpdateFlow } from "#features/updates/update-flow.ts";
import { copyText } from "#ui/copy-text.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import type { SettingsPage } from "#ui/settings/frame/rows.ts";
import { showDiagnostics } from "../diagnostics/show-diagnostics.ts";
import { VersionRow } from "./version-row.tsx";

/**
 * Comes by a dynamic import, so the About page doesn't load the screen along with itself, as it
 * does with `EulaScreen`.
 */
const LearnScreen = lazyView(() => import("#features/help/learn/learn-screen.tsx"), "LearnScreen");

export const aboutPage: SettingsPage = {
  title: "About Velmura",
  rows: [
    {
      icon: "bugReport",
      title: "Diagnostics",
      subtitle: "On-device action log · export for support",
      run: showDiagnostics,
    },
    {
      icon: "supportAgent",
      title: "Contact support",
      subtitle: "File a ticket on the public board — Velmura confirms it is from you",
      run: showSupportTicketSheet,
    },
    {
      icon: "rateReview",
      title: "Reviews & feedback",
      // Speaks of publishing only for a build that has a website. The host it names is the
      // board's, not the website's. The list is a text with its slots: `board.host` goes into {0},
      // so the sentence stays the same for each host.
      subtitle: ({ board, program }) =>
        websiteOf(program.build)
          ? ["Published on {0}, with no account or :Handle", board.host]
          : "With no account or :Handle",
      run: showReviewSheet,
    },
    {
      setting: "testingTools",
      icon: "build",
      title: "Testing tools",
      subtitle:
        "Developer surface. Turning this off hides it again — tap the version in About seven times to bring it back",
      // The row switches the very setting that shows it, so turning it off makes it vanish from
      // the page.
      shown: ({ settings }) => settings.testingTools,
    },
    {
      icon: "playCircleOutline",
      title: "How Velmura works",
      subtitle: "Short videos with Velmu · downloaded when you tap one",
      run: (here) => openSettingsPage(here, LearnScreen, {}),
    },
    {
      icon: "explore",
      title: "Replay welcome tour",
      subtitle: "See the first-run tour again",
      // Opens no page from here: the onboarding brings up the tour, which comes above the
      // settings.
      run: ({ app }) => app.onboarding.replayTour(),
    },
    VersionRow,
    {
      icon: "verified",
      title: "Build attestation",
      subtitle: ({ program }) => madeOf(program.build),
      run: copyAttestation,
    },
    {
      icon: "description",
      title: "Terms & EULA",
      subtitle: "The agreement this app runs on",
      // This screen belongs to the onboarding. Accepting the terms once more from here must leave
      // the account as it is, which the test of this page checks.
      run: (here) => openSettingsPage(here, EulaScreen, {}),
    },
    {
      icon: "privacyTip",
      title: "Privacy policy",
      subtitle: "Read it here — no browser, no network",
      run: (here) => showLegal(here),
    },
    {
      icon: "code",
      title: "Open-source licenses",
      subtitle: "The software Velmura is built with",
      run: showLicences,
    },
    "gap",
    {
      icon: "systemUpdate",
      title: "Check for updates",
      subtitle: updatesLine,
      // Reads the same field as `updatesLine`, so the dot is there exactly while the subtitle says
      // that a build is ready.
      dot: ({ program }) => program.updates.pending !== undefined,
      trailing: "",
      testId: "check-for-updates",
      run: runUpdateFlow,
    },
  ],
};

/**
 * With build 41 and 42 pending, this gives "Build 42 is ready · you are on build 41 · updates from
 * …". With nothing pending, it gives "You are on build 41 · updates from …". Only undefined means
 * that nothing is pending.
 */
function updatesLine({ program: { build, updates } }: AppState): string {
  const from = `updates from ${webHostOf(build)}`;
  return updates.pending === undefined
    ? `You are on build ${build.number} · ${from}`
    : `Build ${updates.pending} is ready · you are on build ${build.number} · ${from}`;
}

/**
 * Gives a text and its slots: the commit goes into {0} and the toolkit into {1}. The rail is
 * written into the text itself, so another rail makes another text. `as const` keeps this a tuple
 * with fixed places instead of a plain array.
 */
function madeOf({ commit, toolkit, rail }: Build) {
  return [`Commit {0} · {1} · ${rail} rail · tap to copy`, commit, toolkit] as const;
}

/**
 * Copies the line that `attestationLine` makes of the build and its label, not the subtitle that
 * was tapped.
 */
async function copyAttestation(here: Place): Promise<void> {
  const { build } = here.app.program;
  await copyText(here, attestationLine(build, buildLabelOf(build)), "Attestation line copied");
}
