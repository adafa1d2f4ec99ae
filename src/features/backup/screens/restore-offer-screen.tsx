import { usePlace } from "#ui/over/place-scope.tsx";
import { RestoreBackupScreen } from "./restore-backup-screen.tsx";

/** The step between the words and the home. It can only be left by an answer. */
export function RestoreOfferScreen() {
  const { offer } = usePlace().app.backups;
  return <RestoreBackupScreen offer close={(restored) => offer.answer(restored === true)} />;
}
