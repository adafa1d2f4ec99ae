import { createRoot } from "react-dom/client";
import "#ui/base.css";
import { Entrance } from "./start-up/entrance.tsx";

const root = document.getElementById("root");
if (root) createRoot(root).render(<Entrance />);

// A new ticket in the address of an open tab changes only what stands behind the "#".
window.addEventListener("hashchange", () => location.reload());
