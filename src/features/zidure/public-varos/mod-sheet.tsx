/*
 * Offers a moderator the measures that fit a post and sends off the one that is chosen. The rules
 * for who may be offered what sit in a plain function that needs only roles and the author's pn,
 * so they can be checked without a screen. The sheet draws its list and closes with the chosen op,
 * and the caller then decides what that op is aimed at and tells the outcome.
 */
import type { PageProps } from "#core/pages.ts";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import type { EchoPost } from "#records/zidure/public-post.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import type { Moderating } from "../posts/moderation.ts";

interface Measure {
  readonly op: Moderating;
  readonly icon: IconName;
  readonly label: string;
  readonly subtitle?: string;
  readonly danger?: boolean;
}

/** What the user may do about a post and whoever wrote it. */
export function measuresFor(
  { conductor, mods }: Pick<PublicEcho, "conductor" | "mods">,
  { pn }: Pick<EchoPost, "pn">,
  conducts: boolean,
): Measure[] {
  const isConductors = pn === conductor;
  const isModerators = mods.includes(pn);
  // A measure that doesn't apply becomes false and keeps its slot, so the order on the sheet is
  // the order here. For a moderator's post seen by the conductor, "appoint" turns false and
  // remove, mute, dismiss and unmute are left. Nothing passed in says who is muted, so "unmute"
  // depends on conducts alone.
  const measures: (Measure | false)[] = [
    {
      op: "remove",
      icon: "deleteOutline",
      label: "Remove this post",
      subtitle: "A signed action; readers see “removed by a moderator”.",
      danger: true,
    },
    !isConductors && {
      op: "mute",
      icon: "volumeOff",
      label: "Mute this wave-mark",
      subtitle: "Their posts are refused here until unmuted.",
    },
    conducts &&
      !isConductors &&
      !isModerators && { op: "appoint", icon: "personAdd", label: "Appoint as moderator" },
    conducts && isModerators && { op: "dismiss", icon: "personRemove", label: "Dismiss as moderator" },
    conducts && { op: "unmute", icon: "volumeUp", label: "Unmute this wave-mark" },
  ];
  // Drops the false slots, which also narrows the type to Measure[].
  return measures.filter((measure) => measure !== false);
}

/** Lets a moderator act on a post. */
export async function showPublicModSheet(here: Place, echo: PublicEcho, post: EchoPost): Promise<void> {
  const { activity, moderation } = here.app.zidure;
  const measures = measuresFor(echo, post, activity.isConductorOf(echo));
  const op = await showVelmuraSheet<{ measures: Measure[] }, Moderating>(
    here,
    ModSheet,
    { measures },
    { title: "Moderate", menu: true },
  );
  // The sheet gives no op when it is closed without a choice, and nothing is sent then.
  if (!op || here.gone) return;
  // Only a removal is aimed at the single post. The other ops are about its author and take the
  // pn.
  const target = op === "remove" ? post.id : post.pn;
  tellOutcome(here, await moderation.moderatePublic(echo.id, op, { target }), "Done");
}

function ModSheet({ measures, close }: { measures: Measure[] } & PageProps<Moderating>) {
  // The op is split off because it serves as key, test id and result, while the rest goes to the
  // line as its props.
  return measures.map(({ op, ...line }) => (
    <SheetLine key={op} {...line} testId={`mod-${op}`} onTap={() => close(op)} />
  ));
}
