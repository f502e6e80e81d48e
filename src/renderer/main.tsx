import { createRoot } from "react-dom/client";
import { App } from "./App";
import { keepDrafts } from "./shell";
import "./styles/index.css";

const root = document.getElementById("root");
if (!root) throw new Error("index.html has no #root element.");
createRoot(root).render(<App />);
keepDrafts();
