// Looks models up in the package of prices, which takes too long to load for the thread that serves the windows.
import { parentPort, workerData } from "node:worker_threads";
import { calcPrice } from "@pydantic/genai-prices";

/** @type {{ providerId: string, ids: string[] }} */
const { providerId, ids } = workerData;

parentPort?.postMessage(
  ids.map((id) => {
    const found = calcPrice({}, id, { providerId });
    return found && { window: found.model.context_window, prices: found.model_price };
  }),
);
