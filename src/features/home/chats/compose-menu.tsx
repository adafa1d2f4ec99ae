/*
 * Shows a menu of ways to start a chat and then runs the one that was picked. A tap doesn't start
 * anything itself: it closes the menu with the `begin` function of its tile as the result. The
 * caller gets that function back and runs it in the place the menu was opened from.
 */
import type { PageProps } from "#core/pages.ts";
import { showCreateGroup } from "#features/groups/screens/show-group-screens.ts";
import { showAddContactSheet } from "#features/people/invites/show-add-contact.ts";
import { mostMembers } from "#records/group.ts";
import type { Place } from "#ui/over/place.ts";
import { SheetLine, type SheetLineProps } from "#ui/over/sheets/sheet-line.tsx";
import { SheetGrabber, showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import styles from "./compose-menu.module.css";

type Begin = (here: Place) => unknown;

/** The ways to a new chat. A feature adds its own. */
const tiles: (Omit<SheetLineProps, "onTap"> & { label: string; begin: Begin })[] = [
  {
    icon: "groupAdd",
    label: "Create ::New group",
    subtitle: ["End-to-end encrypted, up to {0} members", mostMembers],
    begin: showCreateGroup,
  },
  {
    icon: "personAdd",
    label: "Add :Handle",
    subtitle: "Pair by QR, link or Account ID",
    begin: showAddContactSheet,
  },
];

export async function showComposeMenu(here: Place): Promise<void> {
  // The result is a function to be called later, so the next screen doesn't open from within the
  // menu.
  const begin = await showVelmuraModal<object, Begin>(
    here,
    ComposeMenu,
    {},
    {
      menu: true,
      name: "New chat",
    },
  );
  // Without a choice there is no `begin`, and nothing follows. The place may also have gone while
  // the menu was open.
  if (!here.gone) await begin?.(here);
}

/**
 * `begin` is taken out of the props passed to SheetLine. The label serves as key, so no two tiles
 * may share one.
 */
function ComposeMenu({ close }: PageProps<Begin>) {
  return (
    <div className={styles.menu}>
      <SheetGrabber />
      {tiles.map(({ begin, ...tile }) => (
        <SheetLine key={tile.label} {...tile} onTap={() => close(begin)} />
      ))}
    </div>
  );
}
