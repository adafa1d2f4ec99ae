/*
 * Shows the Data tab's sections as a page that answers with the picked items. When several may be
 * picked, they gather in the hub until "Attach" closes the page with them; when just one may be,
 * the first pick closes it at once.
 */
import type { PageProps } from "#core/pages.ts";
import type { DataItem } from "#records/cards/data-item.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import styles from "./data-hub.module.css";
import { barOf, Sections } from "./hub-sections.tsx";
import type { DataPickRequest } from "./sections.ts";
import { useDataHub } from "./use-data-hub.ts";

/** The Data tab as a page of its own, which closes with what the user has picked. */
export function DataPicker({ close, request }: { request: DataPickRequest } & PageProps<DataItem[]>) {
  const all = useDataHub(request);
  // Replacing `setPicked` turns a pick into the answer, so nothing gathers in `picked` and no bar
  // is needed below.
  const hub = request.multi
    ? all
    : { ...all, setPicked: (items: readonly DataItem[]) => close(items.slice(0, 1)) };
  // Keeps the order of picking, which `pickFromData` promises to its callers.
  const attach = () => close([...hub.picked.values()]);
  const bottomBar = request.multi && (
    <div className={styles.bottom} data-testid="data-picker-bar">
      <VelmuraButton
        label="Attach"
        icon="attachFile"
        onPressed={hub.picked.size > 0 ? attach : undefined}
        testId="data-picker-attach"
      />
      <VelmuraButton label="Cancel" kind="secondary" onPressed={() => close()} testId="data-picker-cancel" />
    </div>
  );
  const appBar = <VelmuraAppBar {...barOf(hub, false)} testId="data-picker-appbar" />;
  return (
    <PageScaffold column="lists" appBar={appBar} bottomBar={bottomBar}>
      <Sections
        hub={hub}
        offered={request.tabs}
        picksOne={!request.multi}
        testId="data-picker-tabs"
        isShown
      />
    </PageScaffold>
  );
}
