/*
 * Words the model advice for the desktop, naming places in its settings.
 */
import type { ModelAdvice } from '@tovrel/backend/services/agent/sessions/ModelAdvice.ts';

const PLACE = 'under Settings → Model';

export const DESKTOP_MODEL_ADVICE: ModelAdvice = {
  chooseProfile: `A model is set ${PLACE}, with a profile that uses it.`,
  offerFewerTools: 'Switch off what you can do without under Settings → Tools.',
  // This and the next two return fragments without capital or full stop, to be set into a longer
  // sentence.
  addKey: (modelName) => `enter the API Key of "${modelName}" ${PLACE}`,
  correctKey: (modelName) => `correct the API Key of "${modelName}" ${PLACE}`,
  correctWindow: (modelName) => `set Max Tokens of "${modelName}" ${PLACE} to the size of the model's window`,
};
