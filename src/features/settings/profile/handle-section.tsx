/*
 * Shows the user's :Handle in a settings row and lets them edit it there. The row keeps no copy:
 * the text is read from handles.myHandle, and a save goes to handles.setHandle on the same object.
 */
import { InlineHandleEditor } from "#features/people/handles/inline-handle-editor.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { PanelSection } from "#ui/settings/panels.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./handle-section.module.css";

/** A row in which the user's :Handle is edited where it stands. */
export function HandleSection() {
  const { handles } = useAppState();
  // Read through useApp so that the row follows a change made elsewhere, such as in the editor at
  // the top of the settings.
  const handle = useApp(() => handles.myHandle);
  return (
    <PanelSection padding="8px 0">
      <div className={styles.row}>
        <IconOrb name="badge" size={42} />
        <div className={styles.texts}>
          <Text className={styles.title}>Your :Handle</Text>
          <InlineHandleEditor
            placeholder="Set a display name others see"
            handle={handle}
            save={(text) => handles.setHandle(text)}
            center={false}
            fontSize={14}
          />
        </div>
      </div>
    </PanelSection>
  );
}
