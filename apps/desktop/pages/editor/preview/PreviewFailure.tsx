import { CircleAlert } from 'lucide-react';
import { EmptyState } from '../../shell/kit/EmptyState.tsx';
import './preview.css';

/** Stands in the place of a file that cannot be shown. */
export function PreviewFailure({ message }: { message: string }) {
  return (
    <EmptyState icon={CircleAlert}>
      <span role="alert" className="preview-failure selectable">
        {message}
      </span>
    </EmptyState>
  );
}
