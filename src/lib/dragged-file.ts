/** Under this type the file tree puts a path on what is dragged from it, for the composer to find. */
export const draggedPathType = 'application/x-morvalen-file-path'
