/*
 * Shows the app bar in the forms its props give it: with a button at its end, with a button in
 * place of the way back, and with an element as title. The row below has buttons to try, and the
 * first of them opens a page with a bar of its own. That page can open the next one in the same
 * way, so bars can be seen at any depth.
 */
import { VelmuraAppBar } from "./app-bar.tsx";
import { VelmuraButton } from "./elements/buttons/buttons.tsx";
import { GradientFab } from "./elements/buttons/gradient-fab.tsx";
import { IconButton } from "./elements/buttons/icon-button.tsx";
import { FilterTitle } from "./elements/choosers/filter-row.tsx";
import styles from "./kit/kit.module.css";
import { usePlace } from "./over/place-scope.tsx";
import { openSettingsPage } from "./over/sheets/sheets.tsx";
import { PageScaffold } from "./page-scaffold.tsx";

export function AppBars() {
  const here = usePlace();
  return (
    <div className={styles.column}>
      <VelmuraAppBar title="Chats" actions={<IconButton icon="search" size={24} label="Search" />} />
      <VelmuraAppBar leading={<IconButton icon="close" size={24} label="Close" />} />
      <VelmuraAppBar title={<FilterTitle title="Calls" filter="Missed" />} />
      <div className={styles.row}>
        <VelmuraButton label="Open a page" onPressed={() => openSettingsPage(here, Page, { depth: 1 })} />
        <GradientFab icon="add" tooltip="New chat" onTap={() => {}} />
        <GradientFab icon="search" tooltip="Looking for people" />
      </div>
    </div>
  );
}

/**
 * Each press hands on `depth + 1`: the page titled with 1 opens one titled with 2, and so on
 * without an end.
 */
function Page({ depth }: { depth: number }) {
  // Read anew in each page, so the next one is opened from where this page stands and not from the
  // exhibit's place.
  const here = usePlace();
  return (
    <PageScaffold appBar={<VelmuraAppBar title={["Page {0}", depth]} />}>
      <div className={styles.exhibits}>
        <VelmuraButton
          label="Open another"
          onPressed={() => openSettingsPage(here, Page, { depth: depth + 1 })}
        />
      </div>
    </PageScaffold>
  );
}
