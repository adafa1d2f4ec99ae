/*
 * Edits the community's description and saves it alone, leaving the other settings to
 * `updateSettings`, which merges this one into what the service has now. The text shown is the
 * user's own once they have typed, and the stored one before that. Saving is on offer only while
 * the two differ by more than outer spaces.
 */
import { useState } from "react";
import { useAppState } from "#ui/app-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { Labelled } from "../../elements/forms/labelled.tsx";
import { ToolPage } from "../elements/tool-page.tsx";
import styles from "./settings.module.css";
import { useOwnInfo, useSaving } from "./use-saving.ts";

const longest = 280;

/** What a community is about. */
export function DescriptionPage({ community }: { community: string }) {
  const { settings } = useAppState().zidure.communities;
  const info = useOwnInfo(community);
  // Until the user writes, it follows what another device may have saved.
  const [written, setWritten] = useState<string>();
  // `??` and not `||`: a field the user has emptied is "" and must stay empty, not fall back to
  // the stored text.
  const blurb = written ?? info?.blurb ?? "";
  const save = useSaving(() => settings.updateSettings(community, { blurb }));
  // Comes after the hooks, which React must see in the same order on every render.
  if (!info) return <ToolPage title="Description">{null}</ToolPage>;
  return (
    <ToolPage
      title="Description"
      dirty={blurb.trim() !== info.blurb.trim()}
      saving={save.busy}
      onSave={save.run}
    >
      <div className={styles.page} inert={save.busy}>
        <Labelled label="Description">
          <TextField
            name="Description"
            hint="What it is about"
            value={blurb}
            onChange={setWritten}
            minLines={4}
            maxLines={8}
            maxLength={longest}
            capitalization="sentences"
            autofocus
            testId="v4-tools-blurb"
          />
        </Labelled>
        <Text verbatim className={styles.count}>{`${blurb.length}/${longest}`}</Text>
      </div>
    </ToolPage>
  );
}
