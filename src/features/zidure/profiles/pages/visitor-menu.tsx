/*
 * Builds the More button on a public profile and carries out whichever entry is picked from it. A
 * tap opens the menu below the tapped element, and the chosen entry's id then selects the function
 * of the same name in deeds. The entries depend on whether the profile is the user's own and on
 * whether its voice is muted at that moment. Each wait can outlast the page, so here.gone is
 * checked before anything more is shown.
 */
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { copyText } from "#ui/copy-text.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useMenu } from "#ui/over/popups/popup-menu.tsx";
import { useAction } from "#ui/use-action.ts";
import { V4Capsule } from "../../elements/forms/v4-buttons.tsx";
import { v4MenuItem } from "../../elements/menu-item.ts";
import { showV4ReportSheet } from "../../post-cards/sheets/report-sheet.tsx";
import { shareEchoProfile } from "./share-profile.ts";

/** Further things to do with somebody's profile. */
export function VisitorMenu({ voice }: { voice: PublicEcho }) {
  const here = usePlace();
  const menu = useMenu();
  const name = `@${voice.handle}`;
  const { run } = useAction(async (below: HTMLElement) => {
    const { profile, v4 } = here.app.zidure;
    // Read on each tap, so the label fits the mute state at the time the menu opens.
    const isMuted = v4.mutedHandles.has(voice.id);
    const forAll = [
      v4MenuItem("share" as const, "share", "Share profile", { testId: "v4-visitor-share" }),
      v4MenuItem("copy" as const, "alternateEmail", "Copy @handle"),
    ];
    const forOthers = [
      isMuted
        ? v4MenuItem("mute" as const, "volumeUp", ["Unmute {0}", name])
        : v4MenuItem("mute" as const, "volumeOff", ["Mute {0}", name]),
      v4MenuItem("block" as const, "block", ["Block {0}", name], { danger: true }),
      v4MenuItem("report" as const, "flagOutlined", ["Report {0}", name], { danger: true }),
    ];
    // On their own profile the user gets just sharing and copying; muting, blocking and reporting
    // are added for other people.
    const entries = profile.isOwnVoice(voice) ? forAll : [...forAll, ...forOthers];
    const chosen = await menu(below, { name: "More", entries });
    // Leaving the menu without a choice gives a falsy value, and nothing runs.
    if (chosen && !here.gone) await deeds[chosen](here, voice, name);
  });
  return (
    <V4Capsule
      icon="moreHoriz"
      tip="More"
      testId="v4-visitor-more"
      onTap={({ currentTarget }) => run(currentTarget)}
    />
  );
}

/**
 * The keys must match the ids given to v4MenuItem above, because the chosen id is used directly as
 * the index. The functions are called with the same three arguments, and those that need fewer
 * leave the rest out.
 */
const deeds = {
  share: (here: Place, voice: PublicEcho) => shareEchoProfile(here, voice),
  copy: (here: Place, _: PublicEcho, name: string) => copyText(here, name),
  // A toggle, so the one id "mute" serves both the Mute and the Unmute entry.
  mute({ app }: Place, { id }: PublicEcho) {
    app.zidure.v4.toggleMuteHandle(id);
  },
  // The snack comes after the wait, so a block that throws is never announced as done.
  async block(here: Place, voice: PublicEcho, name: string) {
    await here.app.zidure.inbox.blockVoice(voice);
    if (!here.gone) showVelmuraSnack(here, ["Blocked {0}", name]);
  },
  report: (here: Place, { id }: PublicEcho, name: string) =>
    showV4ReportSheet(here, id, undefined, { title: here.app.program.lang.tx("Report {0}", name) }),
};
