import type { ImageAttachmentRef, UserInputPayload } from '@tovrel/shared/chat/agentEvents.ts';
import { imageName } from '@tovrel/shared/chat/imageAttachments.ts';
import { USER_INPUT_TAG } from '../messageTags.ts';
import { type ImageInputOptions, type ModelImage, prepareImagesForInput } from './inputImages.ts';
import {
  describeMentions,
  type MentionedTerminals,
  type MentionResolvers,
  type SkillReader,
} from './mentions.ts';
import { normalizeInputPayload } from './normalizeInputPayload.ts';

export interface ParseInputOptions extends ImageInputOptions, MentionResolvers {
  /** Stands before the user's text. */
  userInputTag?: string;
  /** Fetches what the mentions point at. */
  includeContextDetails?: boolean;
  /** Tells the model how to take the user's text. */
  userInputInstruction?: string;
  /** Keeps the tag with the user's text, behind the instruction and a quotation mark. */
  keepTaggedBodyLiteral?: boolean;
}

export interface ParsedInput {
  /** What the model reads: the mentioned things, then the request. */
  enrichedContent: string;
  /** What the user wrote, mentions included. */
  displayContent: string;
  inputImages: ImageAttachmentRef[];
  modelImages: ModelImage[];
}

export const InputParseHelper = {
  /** Turns one chat input into what the model reads and what the transcript shows. */
  async parseAndEnrich(
    input: UserInputPayload,
    skillService: SkillReader,
    terminalService: MentionedTerminals,
    options: ParseInputOptions = {},
  ): Promise<ParsedInput> {
    const { text, images } = normalizeInputPayload(input);
    const { includeContextDetails = true } = options;
    const details = includeContextDetails
      ? await describeMentions(text, skillService, terminalService, options)
      : '';
    const { inputImages, modelImages } = await prepareImagesForInput(images, options);
    const notes = describeImagesLeftOut(inputImages, modelImages);
    return {
      enrichedContent: details + buildBody(text, options) + notes,
      displayContent: text,
      inputImages,
      modelImages,
    };
  },
};

function buildBody(text: string, options: ParseInputOptions): string {
  const { userInputTag = USER_INPUT_TAG, keepTaggedBodyLiteral = false } = options;
  const instruction = options.userInputInstruction?.trim();
  if (!instruction) return `${userInputTag}${text}`;
  if (keepTaggedBodyLiteral) return `${instruction}\n"${userInputTag}${text}`;
  return `${userInputTag}${instruction}\n${text}`;
}

/** The model should know of pictures that it cannot see. */
function describeImagesLeftOut(inputImages: ImageAttachmentRef[], modelImages: ModelImage[]): string {
  const missingImages = inputImages.filter(({ status }) => status === 'missing');
  let notes = '';
  if (inputImages.length > 0 && modelImages.length === 0) {
    notes += `\n\nAttached images (not injected as model image inputs): ${listNames(inputImages)}`;
  }
  if (missingImages.length > 0) {
    notes += `\n\nMissing image attachments (kept as references only): ${listNames(missingImages)}`;
  }
  return notes;
}

function listNames(images: ImageAttachmentRef[]): string {
  return images.map(imageName).join(', ');
}
