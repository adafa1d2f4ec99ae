import { useAppState } from "#ui/app-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { SettingsScreen } from "../frame/settings-screen.tsx";
import { rootPage } from "./root-page.ts";
import styles from "./settings-root.module.css";

/** The first page of the settings: who the user is, and the doors to all the others. */
export function SettingsRoot() {
  const { version } = useAppState().program.build;
  return (
    <SettingsScreen
      page={rootPage}
      below={
        <Text verbatim as="p" className={styles.footer} data-testid="settings-footer">
          {`Velmura · ${version}`}
        </Text>
      }
    />
  );
}
