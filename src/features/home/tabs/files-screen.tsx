/*
 * Puts together the Data tab from the media hub and the pings. One `hub` holds the scope, the
 * selection and the section in view; the bar, the pings and `Sections` all work from it, so they
 * agree. `isShown` tells them whether the tab is in front, since it stays mounted behind the
 * others.
 */
import { tabs } from "#core/tabs.ts";
import { barOf, Sections } from "#features/media/data/hub-sections.tsx";
import { LinkRow } from "#features/media/data/link-row.tsx";
import { type Section, sections } from "#features/media/data/sections.ts";
import { useDataHub } from "#features/media/data/use-data-hub.ts";
import { PingMenus } from "#features/pings/ping-menus.tsx";
import { PingsView } from "#features/pings/pings-view.tsx";
import { usePingsSection } from "#features/pings/use-pings-section.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { BackButton } from "#ui/elements/buttons/back-button.tsx";
import { FilterTitle } from "#ui/elements/choosers/filter-row.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { useTwoPane } from "#ui/two-pane.tsx";
import { useWayBack } from "#ui/use-way-back.ts";

const allSections = Object.keys(sections) as Section[];

/** The Data tab: what the chats have left on this device. */
export function FilesScreen() {
  const { lists } = useAppState().media;
  const { isFromChat, isShown } = useApp(({ home }) => ({
    isFromChat: lists.dataScopeFromChat,
    isShown: home.tab === tabs.data,
  }));
  const hub = useDataHub();
  const pings = usePingsSection(hub, isShown);
  // The way back ends a selection first. Without `isShown`, a selection left in this tab would
  // catch it while another tab is in front.
  useWayBack(isShown && hub.selecting, hub.clear);
  // Offered only if the chat's own menu led here and the scope is still set. It gives way during a
  // selection.
  const leading = hub.scope !== undefined && isFromChat && !hub.selecting && (
    <BackButton
      label="Back to the chat"
      data-testid="data-back-to-chat"
      onClick={() => lists.backToChatFromData()}
    />
  );
  // As high as the bar of the chat beside it.
  const tall = useTwoPane();
  // Pings bring their own title and menus; for the other sections the hub decides.
  const bar = hub.showsPings
    ? { title: <FilterTitle title="Data" filter="Pings" />, actions: <PingMenus section={pings} /> }
    : barOf(hub, true);
  const appBar = <VelmuraAppBar {...bar} leading={leading} tall={tall} testId="data-hub-appbar" />;
  return (
    <PageScaffold appBar={appBar}>
      <Sections
        hub={hub}
        offered={allSections}
        LinkRow={LinkRow}
        pings={{ count: pings.count, view: <PingsView section={pings} /> }}
        isShown={isShown}
      />
    </PageScaffold>
  );
}
